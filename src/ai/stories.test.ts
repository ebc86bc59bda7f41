import { expect, test, vi } from 'vitest'
import type { Story } from '../../common/records/story.ts'
import type { WorktreeSession } from '../work/change/worktree-session.ts'
import type { ModelSettings } from './models/model-settings.ts'
import { createStories, type StoryNeeds } from './stories.ts'

const settings: ModelSettings = { apiKey: 'k', model: 'big', fileModel: 'small' }
vi.mock('./models/model-settings.ts', () => ({ storySettings: () => settings }))
let finish = (_: Story) => {}
vi.mock('./story/story.ts', () => ({ writeStory: () => new Promise<Story>((resolve) => (finish = resolve)) }))

test('drops a story if the folder contains another change by the time it is written', async () => {
  const change = { id: 'a', version: 1, changeName: 'first', written: { generatedAt: '1' } } as WorktreeSession
  const tracker = {
    get: () => change,
    emit: vi.fn(),
    focus: vi.fn(),
    agents: { in: () => [] },
    older: new Set(),
    focused: 'a',
  }
  const options = { writeOptions: () => ({ settings, change: change.changeName }), endOutdated: vi.fn() }
  const stories = createStories(
    { tracker, usage: { capture: vi.fn() }, hasPages: () => true, send: vi.fn() } as unknown as StoryNeeds,
    options as unknown as Parameters<typeof createStories>[1],
  )
  const read = () => stories.readStory(change, settings, { retry: false, force: false })
  const done: Story = { state: 'ready', model: 'big', files: [], summary: 'Adds fees' }
  read()
  finish(done)
  await expect.poll(read).toMatchObject(done)

  Object.assign(change, { written: { generatedAt: '2' } })
  read()
  Object.assign(change, { changeName: 'second' })
  stories.forgetStory('a')
  finish(done)
  await expect.poll(() => stories.storyProgress('a').storyWriting).toBeFalsy()
  expect(read()).not.toHaveProperty('summary')
})
