import { stripVTControlCharacters } from 'node:util'

// The output contains texts of others, such as titles of pull requests. They could control the terminal, for example to
// hide a line, or to write to the clipboard.

/** Control characters except tabs and line breaks. */
const CONTROLS = /[^\P{Cc}\t\n\r]|\r(?!\n)/gu

/** Removes everything that a terminal would carry out instead of printing it. */
export function cleanText(text: string): string {
  // Few texts have escape sequences, and an analysis may be very long.
  const hasEscapes = text.includes('\u001B') || text.includes('\u009B')
  return (hasEscapes ? stripVTControlCharacters(text) : text).replace(CONTROLS, '')
}

/** Cleans all text that this process prints from now on. */
export function cleanOutput(): void {
  for (const stream of [process.stdout, process.stderr]) {
    const write = stream.write.bind(stream) as (...args: unknown[]) => boolean
    stream.write = (chunk: string | Uint8Array, ...rest: unknown[]) =>
      write(typeof chunk === 'string' ? cleanText(chunk) : chunk, ...rest)
  }
}
