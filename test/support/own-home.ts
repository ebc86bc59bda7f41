import { scratchHome } from './scratch.ts'

// No test may read or change the state or the git configuration of the person who runs it, nor spend their money: what they
// have set for Quillo itself is taken away.
for (const name of Object.keys(process.env))
  if (/^(?:OPENROUTER|QUILLMAP|QUILLO)_/.test(name) && name !== 'QUILLMAP_CHROMIUM') delete process.env[name]
scratchHome()
