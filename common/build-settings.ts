// What makers set for the builds that they hand out. Empty, or under an example domain, where there is nothing yet.

/** What launchd calls the background service: a name under a domain of the makers', written backwards. */
export const SERVICE_LABEL = 'com.example.quillmap'

/** Where a shared walkthrough is opened. */
export const SHARE_SITE = 'https://quillo.example.com'

/** Where usage events go, and the makers' project there. Without a key none are sent. */
export const USAGE_SERVICE = { host: 'https://usage.example.com', key: '' }

/** The account backend's project that people sign in with. Without one nobody has to. The key is public. */
const ACCOUNT_BACKEND = { url: '', key: '' }

/** The account backend that these variables of a process name, else the makers'. */
export const accountBackend = (env: Record<string, string | undefined>) => ({
  url: (env.QUILLMAP_SUPABASE_URL || ACCOUNT_BACKEND.url).replace(/\/$/, ''),
  key: env.QUILLMAP_SUPABASE_KEY || ACCOUNT_BACKEND.key,
})

/** Names this program to the model service that a developer's key belongs to. */
export const APP_SITE = 'https://quillo.example.com'

/** What the system knows the desktop app by; a new version must carry it too. */
export const BUNDLE_ID = 'com.example.quillo'

/** Where mails to the makers go. Without an address, feedback is asked for only where people sign in. */
export const FEEDBACK_TO: string = ''

/** Whether the sign-in mail carries a code to type in; otherwise its link signs in. */
export const CODE_SIGN_IN: boolean = false
