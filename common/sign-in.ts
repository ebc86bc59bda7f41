/** Whether the sign-in mail carries a code to type in, as builds may set it; otherwise its link signs in. */
export const CODE_SIGN_IN: boolean = false
