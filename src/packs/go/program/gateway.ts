import type { Interpreter } from '../../program/language.ts'
import { addNamedRoute } from '../../program/specifications.ts'
import { type FunctionValue, Thing } from '../../program/values.ts'
import type { Method } from '../packages.ts'
import type { KnownNames } from './known-names.ts'

const GENERATED = /\.pb(?:\.gw)?\.go$/
const SERVICE = /^service\s+(\w+)/gm
const PROCEDURE = /\brpc\s+(\w+)/g
// `get: "/v1/orders/{id}"`
const BINDING = /\b(get|put|post|delete|patch)\s*:\s*"([^"]+)"/g

/** Adds the routes in `.proto` files if the code that grpc-gateway generates from them isn't in the repository. */
export function addGatewayRoutes(
  run: Interpreter,
  textOf: (file: string) => string,
  names: KnownNames,
  methodAt: (method: Method, name: string) => FunctionValue | undefined,
): void {
  const all = names.specifications()
  if (all.some((file) => file.endsWith('.pb.gw.go'))) return
  const mux = new Thing('mux')
  for (const file of all.filter((each) => each.endsWith('.proto')))
    for (const [service, text] of parts(textOf(file), SERVICE))
      for (const [name, options] of parts(text, PROCEDURE)) {
        const method = implementationOf(names.methods(name), service)
        const handler = method && methodAt(method, name)
        for (const [, verb = '', path = ''] of handler ? options.matchAll(BINDING) : [])
          addNamedRoute(run, mux, verb.toUpperCase(), withNames(path), handler!)
      }
}

/** Splits a text before each match; returns the name in the match, and the text until the next one. */
const parts = (text: string, start: RegExp): [name: string, text: string][] => {
  const found = [...text.matchAll(start)]
  return found.map((match, at) => [match[1]!, text.slice(match.index, found[at + 1]?.index)])
}

/** Finds the method of the server, whose type is often named after the service. */
function implementationOf(methods: readonly Method[], service: string): Method | undefined {
  const own = methods.filter(({ file, type }) => !GENERATED.test(file) && !/[cC]lient$/.test(type))
  const stem = service.replace(/(?:Service|API|Server)$/, '').toLowerCase()
  return own.length === 1 ? own[0] : own.find(({ type }) => type.toLowerCase().startsWith(stem))
}

/** `{name=orders/*}` contains the rest of its path. */
const withNames = (path: string): string =>
  path.replace(/\{([\w.]+)=([^{}]*)\}/g, (_, name: string, rest: string) => rest.replace(/\*+/g, `{${name}}`))
