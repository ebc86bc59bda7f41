import { userInfo } from 'node:os'
import { DOCTYPE } from './page.ts'

const STYLE = `<style>
  :root { color-scheme: light dark }
  body { max-width: 420px; margin: 20vh auto 0; padding: 0 20px; font: 15px/1.5 system-ui, sans-serif }
  h1 { font-size: 20px }
</style>`

/** The page for other users of this machine. */
export const strangerPage = (): string => `${DOCTYPE}<title>Quillo</title>
${STYLE}
<h1>This Quillo belongs to ${ownName()}</h1>
<p>It opens only for whoever started it. To look at your own work, run <code>quillmap up --port &lt;n&gt;</code> with a port of your own.</p>
`

function ownName(): string {
  try {
    return userInfo().username.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  } catch {
    // In a container, the user may have no name.
    return 'somebody else'
  }
}

/** The target of mailed sign-in links. Sends the session in the address to the engine and shows the result. */
export const signedInPage = (): string => `${DOCTYPE}<title>Signing in · Quillo</title>
${STYLE}
<h1>Signing you in…</h1>
<p></p>
<script>
  const show = (title, text) => {
    document.querySelector('h1').textContent = title
    document.querySelector('p').textContent = text
  }
  const given = new URLSearchParams(location.hash.slice(1))
  // The session must not stay in the address bar or the history.
  history.replaceState(null, '', location.pathname)

  async function signIn() {
    if (given.has('error')) {
      const reason = (given.get('error_description') || 'It may have expired').replaceAll('+', ' ').replace(/\\.*$/, '.')
      return show('That link didn’t work', reason + ' Ask for a new one in Quillo.')
    }
    if (!given.get('access_token')) return show('That link didn’t work', 'Ask for a new one in Quillo.')
    try {
      const response = await fetch('/account/signed-in', {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({
          accessToken: given.get('access_token'),
          refreshToken: given.get('refresh_token'),
          expiresIn: given.get('expires_in'),
        }),
      })
      const { error } = await response.json()
      if (error) show('Couldn’t sign you in', error)
      else show('You’re signed in', 'Head back to Quillo: it has moved on by itself. You can close this tab.')
    } catch {
      show('Couldn’t reach Quillo', 'Make sure Quillo is open, then click the link again.')
    }
  }
  signIn()
</script>
`
