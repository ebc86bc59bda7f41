// `node scripts/run.mjs scripts/models.ts`: starts fake models, to try the AI texts without a key. Their answers are
// based on the prompts alone, so they match the diff, but are dull.
import { playModelsOn } from '../test/support/services/models.ts'
import { openServices } from '../test/support/services/services.ts'

const { env, local, faults } = playModelsOn(await openServices(Number(process.argv[2] ?? 11_435)))
console.log('To use the fake models like a service with a key, set these variables before you start Quillo:\n')
console.log(
  `${Object.entries(env)
    .map(([name, value]) => `export ${name}=${value}`)
    .join('\n')}\n`,
)
console.log('To use them like a local model, add this to `config.json` in the state folder instead:\n')
console.log(`"ai": ${JSON.stringify({ provider: 'local', runner: 'ollama', baseUrl: local.ollama, model: 'qwen' })}\n`)
faults.push = (...texts) => {
  console.error(texts.join('\n'))
  return 0
}
