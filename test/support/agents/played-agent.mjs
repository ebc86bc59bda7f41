import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, readFileSync } from 'node:fs'

/**
 * Plays `claude` or `codex` in a test, see `playAgents`.
 * @param {string} agent
 * @param {string} folder with the scenes and the log
 * @param {string} quillmap path of our own program
 */
export async function play(agent, folder, quillmap) {
  /** @param {object} entry */
  const note = (entry) => appendFileSync(`${folder}/calls.log`, `${JSON.stringify({ pid: process.pid, ...entry })}\n`)
  let interrupt = () => {}
  /** @type {Promise<void>} */
  const interrupted = new Promise((resolve) => {
    interrupt = resolve
  })
  let isWaiting = false
  process.on('SIGINT', () => {
    note({ signal: 'SIGINT' })
    if (!isWaiting) process.exit(130)
    interrupt()
  })

  const args = process.argv.slice(2)
  // Like the real agents, this waits forever if the caller leaves the input open.
  await once(process.stdin.resume(), 'end')
  note({ agent, args, cwd: process.cwd(), resume: process.env.QUILLMAP_RESUME })

  const called = [agent, ...args].join(' ')
  /** @type {{ when: string, steps: any[] }[]} */
  const scenes = JSON.parse(readFileSync(`${folder}/scenes.json`, 'utf8'))
  const steps = scenes.findLast(({ when }) => called.startsWith(when))?.steps ?? []
  for (const step of steps) {
    if (step.print) process.stdout.write(step.print)
    if (step.append)
      appendFileSync(
        step.append.file,
        step.append.lines.map((/** @type {object} */ line) => `${JSON.stringify(line)}\n`).join(''),
      )
    if (step.quillmap) {
      const { status } = spawnSync(process.execPath, [quillmap, ...step.quillmap], {
        input: step.input,
        stdio: ['pipe', 1, 2],
      })
      note({ quillmap: step.quillmap, status })
    }
    if (step.interrupt) {
      isWaiting = true
      // A pending promise alone doesn't keep the process alive.
      const alive = setInterval(() => {}, 1000)
      await interrupted
      clearInterval(alive)
    }
    if (step.exit !== undefined) process.exit(step.exit)
  }
  process.exit(0)
}
