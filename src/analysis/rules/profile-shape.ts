import { asList, asObject, asObjects, type JsonObject } from '../../../common/json-values.ts'
import type { Concern, ConcernVariant, LanguageId, Profile, SinkRule } from '../../../common/records/profile.ts'
import { LANGUAGES } from '../../packs/registry.ts'

/** Reads a profile from a file's JSON, which may contain anything. Values of the wrong type are ignored. */
export function profileOf(value: unknown): Profile {
  const { layers, sinks, concerns, agentCommand, services } = asObject(value)
  const { registry, call } = asObject(services)
  return {
    layers: asObjects(layers).flatMap(({ layer, match }) => (isText(layer) && isText(match) ? [{ layer, match }] : [])),
    sinks: asObjects(sinks).flatMap(sinkOf),
    concerns: asObjects(concerns).flatMap(concernOf),
    ...(isText(agentCommand) && { agentCommand }),
    ...(isText(registry) && { services: { registry, ...(isText(call) && { call }) } }),
  }
}

/** Drops rules without a `match`, because they would match every line. */
function sinkOf({ kind, match, flags, target, verb }: JsonObject): SinkRule[] {
  if (!isText(match)) return []
  return [
    {
      match,
      ...(isText(kind) && { kind }),
      // These flags make a pattern stateful, so it would miss every second match.
      ...(isText(flags) && { flags: flags.replace(/[gy]/g, '') }),
      ...(isText(target) && { target }),
      ...(isText(verb) && { verb }),
    },
  ]
}

function concernOf({ id, label, variants, language }: JsonObject): Concern[] {
  if (!isText(id) || !isText(label)) return []
  return [{ id, label, variants: asObjects(variants).flatMap(variantOf), ...(isLanguage(language) && { language }) }]
}

function variantOf({ id, label, kw, ere }: JsonObject): ConcernVariant[] {
  return isText(id) && isText(label) && isText(ere) ? [{ id, label, kw: asList(kw).filter(isText), ere }] : []
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isLanguage = (value: unknown): value is LanguageId => LANGUAGES.some(({ id }) => id === value)
