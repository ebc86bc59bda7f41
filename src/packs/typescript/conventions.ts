import type { Concern, Pack } from '../contract.ts'
import { LOGS, QUERIES, USES_SETTINGS } from '../shared/habits.ts'

const importing = (modules: string) => new RegExp(`['"](?:${modules})(?:/[^'"]*)?['"]`)

// A program prints its results.
const NO_PROGRAM = /^(?!#!)(?![\s\S]*\bprocess\.argv\b)/

// These objects also have a `config` without an import, and so has a global object like `SHOP`.
const HOSTS = '(?:app|sails|strapi|fastify|[A-Z][A-Z\\d_]+)'

// `import { PORT } from '@environments'`
const SETTINGS = `\\bimport\\s*\\{\\s*[A-Z][A-Z\\d_]+\\b[^'"]*from\\s*['"][.@~#/](?:[^'"]*/)?(?:config|env|environments?)['"]`

// Patterns start with a literal where possible and look back from there, because few lines contain it.
const concerns: Concern[] = [
  {
    id: 'http',
    label: 'Outbound HTTP',
    variants: [
      {
        id: 'fetch',
        label: 'fetch()',
        kw: ['fetch'],
        ere: 'fetch\\((?<!(?:[\\w.$]|function )fetch\\()(?!.*\\)\\s*(?::.*)?\\{$)',
      },
      { id: 'axios', label: 'axios', kw: ['axios'], ere: '\\baxios[.(]' },
      {
        id: 'got',
        label: 'got',
        kw: ['got'],
        ere: '\\bgot(?<![.$]got)(?:\\.(?:get|post|put|patch|delete|stream|extend))?\\(',
      },
      {
        id: 'httpClient',
        label: 'shared httpClient',
        kw: ['httpclient', 'http client'],
        ere: '\\bhttpClient\\.|\\bthis\\.http\\.(?:get|post|put|patch|delete|request)\\b',
      },
      {
        id: 'jquery',
        label: '$.ajax()',
        kw: ['$.ajax', 'jquery'],
        ere: '(?<![\\w.])(?:\\$|jQuery)\\.(?:ajax|get|getJSON|post)\\(',
      },
      // Browsers use it. Nothing else in the repository can, such as a server.
      {
        id: 'ownClient',
        label: 'own API client',
        kw: [],
        ere: '\\.(?:get|post|put|patch|delete)(?<=(?<![\\w.$])(?:api|http|request|\\w+Api|axios\\w+)\\.\\w+)(?:<.*>)?\\(',
        texts:
          /\baxios\.create\(|\bimport\s+(?:\{[^}]{0,300}\b)?(?:api|http|request|\w+Api|axios\w+)\b[^;'"]{0,300}\bfrom\s*['"](?!(?:node:)?https?['"]|msw\b)/,
        isOnlyCounted: true,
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
        ere: 'prisma(?:Service|Client)?\\.[A-Za-z]+\\.[A-Za-z]+\\(|\\.findUnique(?:OrThrow)?\\(',
      },
      {
        id: 'raw',
        label: 'raw SQL',
        kw: ['raw sql', '$executeraw', '$queryraw', 'raw quer'],
        ere: '\\$(queryRaw|executeRaw)|\\.query\\([\'"`]\\s*(SELECT|INSERT|UPDATE|DELETE)',
        competesIn: QUERIES,
      },
      {
        id: 'knex',
        label: 'knex builder',
        kw: ['knex'],
        ere: '\\bknex\\(|\\b(?:db|trx)(?:<.*>)?\\([\'"`]',
        competesIn: QUERIES,
      },
      {
        id: 'sequelize',
        label: 'Sequelize models',
        kw: ['sequelize'],
        library: 'sequelize',
        ere: '\\.(?:findAll|findByPk|findAndCountAll|findOrCreate|bulkCreate)\\((?<=\\b[A-Z]\\w*(?:\\.(?:unscoped|scope)\\(.*\\))?\\.\\w+\\()',
      },
      {
        id: 'typeorm',
        label: 'TypeORM repositories',
        kw: ['typeorm'],
        ere: '\\bgetRepository\\(|[rR]epo(?:sitory)?\\.(?:find\\w*|save|insert|update|delete|remove|count|createQueryBuilder)\\(',
        texts: importing('typeorm|@nestjs/typeorm|[^\'"]*/(?:datasource|data-source|entit(?:y|ies))'),
      },
      {
        id: 'mongoose',
        label: 'Mongoose models',
        kw: ['mongoose'],
        library: 'mongoose',
        ere: '\\.(?:findById|findByIdAnd\\w+|findOneAnd\\w+|insertMany|(?:update|delete)(?:One|Many)|countDocuments)\\((?<=\\b(?:[A-Z]\\w*|\\w+Model)\\.\\w+\\()',
      },
      {
        id: 'drizzle',
        label: 'Drizzle',
        kw: ['drizzle'],
        ere: '\\b(?:db|tx|trx|database)\\.(?:select|selectDistinct|insert|update|delete|query\\.\\w+\\.\\w+)\\(',
        texts: importing('drizzle-orm|[^\'"\\n]*\\bschema'),
      },
      {
        id: 'kysely',
        label: 'Kysely',
        kw: ['kysely'],
        ere: '\\.(?:selectFrom|insertInto|updateTable|deleteFrom)\\([\'"`]',
      },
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
        ere: '\\b(log|[lL]ogger)\\.(info|warn|error|debug|log)\\(',
      },
      {
        id: 'console',
        label: 'console.*',
        kw: ['console'],
        ere: 'console\\.(log|info|warn|error)\\(',
        texts: NO_PROGRAM,
        competesIn: LOGS,
        isMakeshift: true,
      },
    ],
  },
  {
    id: 'errors',
    label: 'Errors to clients',
    variants: [
      // A library of the repository throws other errors than its server.
      {
        id: 'httpException',
        label: 'HTTP exceptions',
        kw: [],
        ere: 'throw new [A-Z]\\w*Exception\\(',
        isOnlyCounted: true,
      },
      { id: 'graphqlError', label: 'GraphQLError', kw: ['graphqlerror'], ere: 'new GraphQLError\\(' },
      {
        id: 'appError',
        label: 'custom error classes',
        kw: ['error class', 'apperror', 'domainerror'],
        ere: 'throw new (?!GraphQL|Type|Range|Syntax|Reference)[A-Z][A-Za-z]*Error\\(',
      },
      {
        id: 'plainError',
        label: 'plain Error',
        kw: ['new error', 'plain error'],
        ere: 'throw new Error\\(',
        competesIn: LOGS,
        isOnlyCounted: true,
        isMakeshift: true,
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
        module: /(?:^|\/)(?:config|env|environments?)(?:\/index)?\.[cm]?[jt]s$/,
        ere: `\\b(?:config|env)(?<![.$]\\w+)(?:\\(\\))?\\.(?:(?:get|has)\\(|[A-Za-z]\\w*\\b(?!\\())|${SETTINGS}|\\b${HOSTS}\\.config\\.|\\b[cC]onfig(?:uration)?Service\\.get`,
        texts: new RegExp(
          [
            // Other modules with this name request the settings of users.
            '\\bimport\\s[^;\'"()]{0,500}\\b(?:config|env)\\b[^;\'"()]{0,500}\\bfrom\\b(?!\\s*[\'"][^\'"]*\\bapi/)',
            SETTINGS,
            `\\b(?:config|env)\\s*=\\s*(?:require\\(|${HOSTS}\\.)`,
            `\\b(?:${HOSTS}\\.config|[cC]onfig(?:uration)?Service)\\.`,
          ].join('|'),
        ),
      },
      {
        id: 'processEnv',
        label: 'process.env directly',
        kw: ['process.env'],
        // Node.js and the framework set these variables, not the application.
        ere: 'process\\.env\\.(?!(?:NODE_ENV|NEXT_RUNTIME|EXPO_OS)\\b)',
        competesIn: USES_SETTINGS,
        isMakeshift: true,
      },
    ],
  },
  {
    id: 'ids',
    label: 'ID generation',
    variants: [
      { id: 'uuid', label: 'uuid / randomUUID', kw: ['uuid', 'randomuuid'], ere: '\\b(uuid(?:v?\\d)?|randomUUID)\\(' },
      {
        id: 'cuid',
        label: 'cuid / nanoid',
        kw: ['cuid', 'nanoid'],
        ere: '\\b(cuid|createId|nanoid)\\(',
        texts: /\b(?:cuid2?|nanoid)\b/,
      },
      // Other random numbers, such as delays, are no ids.
      {
        id: 'random',
        label: 'Math.random',
        kw: ['math.random'],
        ere: 'Math\\.random\\(\\)\\.toString\\(',
        isMakeshift: true,
      },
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
      { id: 'yup', label: 'yup', kw: ['yup'], ere: '\\b[yY]up\\.' },
      { id: 'joi', label: 'joi', kw: ['joi'], ere: '\\bJoi\\.' },
      {
        id: 'classValidator',
        label: 'class-validator',
        kw: ['class-validator'],
        ere: '^\\s*@(?:Is[A-Z]\\w*|ValidateNested|MinLength|MaxLength|Min|Max|Matches)\\(',
        texts: importing('class-validator'),
      },
    ],
  },
  {
    id: 'tx',
    label: 'Transactions',
    variants: [
      { id: 'prismaTx', label: 'prisma.$transaction', kw: ['transaction'], ere: '\\$transaction\\(' },
      {
        id: 'knexTx',
        label: 'knex.transaction',
        kw: ['transaction'],
        ere: 'knex\\.transaction\\(',
        competesIn: QUERIES,
      },
    ],
  },
]

export const typescriptConventions: Pack = {
  id: 'typescript/conventions',
  name: 'JS/TS conventions',
  concerns,
}
