import type { Concern, Pack } from '../contract.ts'

const concerns: Concern[] = [
  {
    id: 'http',
    label: 'Outbound HTTP',
    variants: [
      { id: 'fetch', label: 'fetch()', kw: ['fetch'], ere: '\\bfetch\\(' },
      { id: 'axios', label: 'axios', kw: ['axios'], ere: '\\baxios[.(]' },
      { id: 'got', label: 'got', kw: ['got'], ere: '\\bgot[.(]' },
      {
        id: 'httpClient',
        label: 'shared httpClient',
        kw: ['httpclient', 'http client'],
        ere: '\\bhttpClient\\.',
      },
    ],
  },
  {
    id: 'db',
    label: 'Database access',
    variants: [
      {
        id: 'orm',
        label: 'ORM client (prisma.*)',
        kw: ['prisma', 'orm'],
        ere: 'prisma\\.[A-Za-z]+\\.[A-Za-z]+\\(',
      },
      {
        id: 'raw',
        label: 'raw SQL',
        kw: ['raw sql', '$executeraw', '$queryraw', 'raw quer'],
        ere: '\\$(queryRaw|executeRaw)|\\.query\\([\'"`]\\s*(SELECT|INSERT|UPDATE|DELETE)',
      },
      { id: 'knex', label: 'knex builder', kw: ['knex'], ere: '\\bknex\\(' },
    ],
  },
  {
    id: 'logging',
    label: 'Logging',
    variants: [
      {
        id: 'logger',
        label: 'logger.*',
        kw: ['logger', 'pino', 'winston'],
        ere: '\\b(log|logger)\\.(info|warn|error|debug)\\(',
      },
      { id: 'console', label: 'console.*', kw: ['console'], ere: 'console\\.(log|info|warn|error)\\(' },
    ],
  },
  {
    id: 'errors',
    label: 'Errors to clients',
    variants: [
      { id: 'graphqlError', label: 'GraphQLError', kw: ['graphqlerror'], ere: 'new GraphQLError\\(' },
      {
        id: 'appError',
        label: 'custom error classes',
        kw: ['error class', 'apperror', 'domainerror'],
        ere: 'throw new (App|Domain|NotFound|Forbidden|Validation|User)[A-Za-z]*Error\\(',
      },
      {
        id: 'plainError',
        label: 'plain Error',
        kw: ['new error', 'plain error'],
        ere: 'throw new Error\\(',
      },
    ],
  },
  {
    id: 'config',
    label: 'Config / secrets',
    variants: [
      {
        id: 'configModule',
        label: 'config module',
        kw: ['config module', 'lib/config'],
        ere: '\\bconfig\\.[A-Za-z]',
      },
      { id: 'processEnv', label: 'process.env directly', kw: ['process.env'], ere: 'process\\.env\\.' },
    ],
  },
  {
    id: 'ids',
    label: 'ID generation',
    variants: [
      { id: 'uuid', label: 'uuid / randomUUID', kw: ['uuid', 'randomuuid'], ere: '\\b(uuidv4|uuid|randomUUID)\\(' },
      { id: 'cuid', label: 'cuid / nanoid', kw: ['cuid', 'nanoid'], ere: '\\b(cuid|createId|nanoid)\\(' },
      { id: 'random', label: 'Math.random', kw: ['math.random'], ere: 'Math\\.random\\(' },
    ],
  },
  {
    id: 'dates',
    label: 'Dates',
    variants: [
      { id: 'dayjs', label: 'dayjs', kw: ['dayjs'], ere: '\\bdayjs\\(' },
      { id: 'moment', label: 'moment', kw: ['moment'], ere: '\\bmoment\\(' },
      { id: 'datefns', label: 'date-fns', kw: ['date-fns'], ere: 'from [\'"]date-fns' },
    ],
  },
  {
    id: 'validation',
    label: 'Input validation',
    variants: [
      { id: 'zod', label: 'zod', kw: ['zod'], ere: '\\bz\\.(object|string|number)\\(' },
      { id: 'yup', label: 'yup', kw: ['yup'], ere: '\\byup\\.' },
      { id: 'joi', label: 'joi', kw: ['joi'], ere: '\\bJoi\\.' },
    ],
  },
  {
    id: 'tx',
    label: 'Transactions',
    variants: [
      { id: 'prismaTx', label: 'prisma.$transaction', kw: ['transaction'], ere: '\\$transaction\\(' },
      { id: 'knexTx', label: 'knex.transaction', kw: ['transaction'], ere: 'knex\\.transaction\\(' },
    ],
  },
]

export const typescriptConventions: Pack = {
  id: 'typescript/conventions',
  name: 'JS/TS conventions',
  concerns,
}
