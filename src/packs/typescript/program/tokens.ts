import type { Span } from '../../program/code.ts'
import { Scanner } from './scanner.ts'

const TOKEN =
  /[#\w$\u0080-\uffff]+|\.\.\.|=>|[=!]==?|\*\*=?|&&=?|\|\|=?|\?\?=?|\?\.(?!\d)|\+\+|--|<<=?|<=|[-+*/%&|^]=|[\s\S]/y
const NUMBER = /(?:0[xob][\da-f_]+|\d[\d_]*(?:\.[\d_]*)?(?:e[-+]?\d+)?|\.\d[\d_]*(?:e[-+]?\d+)?)n?/iy
const STARTS_NAME = /[\w$#\u0080-\uffff]/
const STARTS_NUMBER = /^(?:\d|\.\d)/

/** Reads the tokens in a part of a text. */
export class Tokens extends Scanner {
  /** The current token. Empty at the end. */
  token = ''
  kind: 'name' | 'number' | 'string' | 'template' | 'sign' = 'sign'
  from = 0
  to = 0
  /** The end of the token before. */
  last = 0
  #end = 0

  /** Starts to read a part of the text. */
  protected start({ from, to }: Span): void {
    this.#end = to
    this.continueAt(from)
  }

  next(): void {
    this.last = this.to
    this.readAt(this.codeAfter(this.to))
  }

  /** Continues after a part of the text that was skipped. */
  continueAt(position: number): void {
    this.to = position
    this.next()
  }

  /** Reads the token at a position. */
  protected readAt(from: number): void {
    const { text } = this
    this.from = from
    if (from >= this.#end) {
      this.stop()
      return
    }
    const first = text[from]!
    if (first === '"' || first === "'") this.#set('string', this.endOfString(from))
    else if (first === '`') this.#set('template', this.endOfTemplate(from))
    else if (STARTS_NUMBER.test(text.slice(from, from + 2))) {
      NUMBER.lastIndex = from
      NUMBER.test(text)
      this.#set('number', NUMBER.lastIndex)
    } else {
      TOKEN.lastIndex = from
      TOKEN.test(text)
      this.#set(STARTS_NAME.test(first) ? 'name' : 'sign', TOKEN.lastIndex)
    }
  }

  #set(kind: Tokens['kind'], to: number): void {
    this.kind = kind
    this.to = to
    this.token = this.text.slice(this.from, to)
  }

  /** Ignores the rest. */
  stop(): void {
    this.token = ''
    this.kind = 'sign'
    this.from = this.to = this.#end
  }

  get isOnNewLine(): boolean {
    return this.text.slice(this.last, this.from).includes('\n')
  }

  /** Returns what follows the current token. */
  peek(): string {
    const at = this.codeAfter(this.to)
    return this.text.slice(at, at + 2)
  }

  /** Skips a token if it is the current one. */
  skip(token: string): boolean {
    if (this.token !== token || this.kind === 'string') return false
    this.next()
    return true
  }

  /** Skips the rest in brackets, whose last one is `end`. */
  close(end: ')' | ']' | '}'): void {
    while (this.token && this.token !== end)
      if (/^[([{]$/.test(this.token)) this.continueAt(this.endOfBrackets(this.from))
      else this.next()
    if (!this.token) this.isIncomplete = true
    this.next()
  }
}
