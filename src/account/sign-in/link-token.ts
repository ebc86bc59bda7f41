const TYPES = ['magiclink', 'signup', 'email']

/** Returns what the backend needs to verify a pasted sign-in link, or null for any other text. */
export function linkToken(text: string): { type: string; token_hash: string } | null {
  if (!URL.canParse(text)) return null
  const { pathname, searchParams } = new URL(text)
  const hash = searchParams.get('token') || searchParams.get('token_hash') || ''
  const type = searchParams.get('type') || 'email'
  const isLink = pathname.endsWith('/verify') && /^[\w-]{8,}$/.test(hash) && TYPES.includes(type)
  return isLink ? { type, token_hash: hash } : null
}
