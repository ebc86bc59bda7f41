// What makers set for the builds that they hand out. Empty, or under an example domain, where there is nothing yet.

/** What launchd calls the background service: a name under a domain of the makers', written backwards. */
export const SERVICE_LABEL = 'com.example.quillmap'
