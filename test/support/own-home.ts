import { scratchHome } from './scratch.ts'

// Tests must not use the developer's state, git configuration or API keys, so their settings for Quillo are removed.
for (const name of Object.keys(process.env))
  if (/^(?:OPENROUTER|QUILLMAP|QUILLO)_/.test(name) && name !== 'QUILLMAP_CHROMIUM') delete process.env[name]
scratchHome()
