/** Where mails to the makers go, as builds that are handed out set it. Without one, the mail opens without a recipient. */
export const FEEDBACK_TO = ''
