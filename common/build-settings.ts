// Settings of official builds. Unset ones are empty or use an example domain.

/** The launchd label of the background service, in reverse-domain notation. */
export const SERVICE_LABEL = 'com.example.quillmap'

/** The site that shows shared walkthroughs. */
export const SHARE_SITE = 'https://quillo.example.com'

/** Where usage events are sent. `key` identifies the project there; without one, no events are sent. */
export const USAGE_SERVICE = { host: 'https://usage.example.com', key: '' }

/** The backend for user accounts. Without a URL, no sign-in is required. The key is public. */
const ACCOUNT_BACKEND = { url: '', key: '' }

/** Returns the account backend. Environment variables override the build's. */
export const accountBackend = (env: Record<string, string | undefined>) => ({
  url: (env.QUILLMAP_SUPABASE_URL || ACCOUNT_BACKEND.url).replace(/\/$/, ''),
  key: env.QUILLMAP_SUPABASE_KEY || ACCOUNT_BACKEND.key,
})

/** Sent as the referrer to the model service when a developer uses their own key. */
export const APP_SITE = 'https://quillo.example.com'

/** The desktop app's bundle identifier. Updates with a different one are rejected. */
export const BUNDLE_ID = 'com.example.quillo'

/** The address for feedback by email. If empty, feedback requires an account backend. */
export const FEEDBACK_TO: string = ''

/** Whether the sign-in email contains a code to enter instead of a link. */
export const CODE_SIGN_IN: boolean = false
