import type { ClassCode, Expression, FunctionCode, Statement } from '../../program/code.ts'
import { ExpressionParser, MODIFIERS } from './expressions.ts'

/** Translates classes, and the members of interfaces. */
export abstract class ClassParser extends ExpressionParser {
  /** Reads the statements in braces, or a single one. */
  protected abstract block(): Statement[]

  protected classCode(from: number, decorators: readonly Expression[]): ClassCode {
    const isNamed = this.kind === 'name' && !/^(?:extends|implements)$/.test(this.token)
    const name = isNamed ? this.token : ''
    if (isNamed) this.next()
    this.typeParameters()
    const base = this.skip('extends') ? this.base() : undefined
    this.typeParameters()
    if (this.skip('implements'))
      do this.type()
      while (this.skip(','))
    const members = this.members()
    return {
      from,
      to: this.last,
      name,
      bases: base ? [base] : [],
      ...members,
      ...(decorators.length > 0 && { decorators }),
    }
  }

  protected members(): Pick<ClassCode, 'fields' | 'methods' | 'body' | 'initial'> {
    const fields = new Map<string, Expression>()
    const methods: FunctionCode[] = []
    const initial: { name: string; value: Expression }[] = []
    const body: Statement[] = []
    this.skip('{')
    while (this.token && !this.skip('}')) {
      const decorators = this.decorators()
      const { from } = this
      const modifiers = new Set<string>()
      while (
        (this.token === '*' || (this.kind === 'name' && MODIFIERS.test(this.token))) &&
        !/^[(:;=?!<}]/.test(this.peek())
      ) {
        modifiers.add(this.token)
        this.next()
      }
      if (modifiers.has('static') && this.token === '{') {
        body.push(...this.block())
        continue
      }
      const { token, kind } = this
      const key = this.key()
      const name = key.is === 'constant' ? `${key.value}` : ''
      this.skip('?')
      this.skip('!')
      if (this.token === '(' || this.token === '<') {
        const code = this.functionCode(from, name)
        if (name === 'constructor')
          for (const { to, type } of code.parameters) if (to.is === 'name' && type) fields.set(to.name, type)
        if (this.text[code.to - 1] === '}' && !modifiers.has('set'))
          methods.push({
            ...code,
            ...(modifiers.has('static') && { isStatic: true }),
            ...(modifiers.has('get') && { isProperty: true }),
            ...(decorators.length > 0 && { decorators }),
          })
      } else if (kind === 'name' || kind === 'string') {
        const type = this.annotation()
        if (type) fields.set(name, type)
        const value = this.skip('=') ? this.expression() : undefined
        const to: Expression = { from: key.from, to: key.to, is: 'name', name }
        if (value && modifiers.has('static')) body.push({ is: 'assign', to, value, declares: true })
        else if (value) initial.push({ name, value })
      } else if (token === '[') this.annotation()
      if (!this.skip(';')) this.skip(',')
      if (this.from === from) this.next()
    }
    return { fields, methods, ...(body.length > 0 && { body }), ...(initial.length > 0 && { initial }) }
  }
}
