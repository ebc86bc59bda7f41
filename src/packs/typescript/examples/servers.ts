import type { ApiWriter, ExampleContext, ExampleRoute } from '../../example-contract.ts'
import { pascal, routeGroups, serviceImports, serviceOf, subPath, text } from '../../example-text.ts'
import { indented } from './app.ts'

const groupFiles = (
  context: ExampleContext,
  path: (group: string) => string,
  lines: (group: string, routes: readonly ExampleRoute[], services: readonly string[]) => string[],
) =>
  [...routeGroups(context.spec.routes)].map(([group, routes]) => {
    const file = path(group)
    return [file, text(lines(group, routes, serviceImports(context, file, routes)))] as const
  })

const routeFile = (group: string) => `src/routes/${group}.ts`
const method = (route: ExampleRoute) => route.method.toLowerCase()

export const express: ApiWriter = {
  name: 'Express',
  wiring: 'src/app.ts',
  files(context) {
    const groups = [...routeGroups(context.spec.routes).keys()]
    const handler = (route: ExampleRoute) => [
      `router.${method(route)}('${subPath(route)}', async (req, res) => {`,
      `  res.json(await ${serviceOf(context, route).name}(req.body));`,
      '});',
      '',
    ]
    return new Map([
      ...groupFiles(context, routeFile, (_group, routes, services) => [
        "import { Router } from 'express';",
        ...services,
        '',
        'export const router = Router();',
        '',
        ...routes.flatMap(handler),
      ]),
      [
        'src/app.ts',
        text(
          "import express from 'express';",
          groups.map((group) => `import { router as ${group}Router } from './routes/${group}.js';`),
          '',
          'const app = express();',
          'app.use(express.json());',
          groups.map((group) => `app.use('/${group}', ${group}Router);`),
          '',
          'export default app;',
        ),
      ],
    ])
  },
}

export const fastify: ApiWriter = {
  name: 'Fastify',
  wiring: 'src/server.ts',
  files(context) {
    const groups = [...routeGroups(context.spec.routes).keys()]
    const handler = (route: ExampleRoute) => {
      const call = `${serviceOf(context, route).name}(request.body)`
      return `fastify.${method(route)}('${subPath(route)}', async request => ${call});`
    }
    return new Map([
      ...groupFiles(context, routeFile, (group, routes, services) => [
        ...services,
        '',
        `export default async function ${group}(fastify) {`,
        ...indented(routes.map(handler)),
        '}',
      ]),
      [
        'src/server.ts',
        text(
          "import Fastify from 'fastify';",
          groups.map((group) => `import ${group} from './routes/${group}.js';`),
          '',
          'const app = Fastify();',
          groups.map((group) => `app.register(${group}, { prefix: '/${group}' });`),
          '',
          'export default app;',
        ),
      ],
    ])
  },
}

export const nest: ApiWriter = {
  name: 'NestJS',
  files: (context) =>
    new Map(
      groupFiles(
        context,
        (group) => `src/${group}/${group}.controller.ts`,
        (group, routes, services) => [
          "import { Body, Controller, Get, Post } from '@nestjs/common';",
          ...services,
          '',
          `@Controller('${group}')`,
          `export class ${pascal(group)}Controller {`,
          ...indented(
            routes.flatMap((route) => [
              `@${route.method === 'GET' ? 'Get' : 'Post'}('${subPath(route).slice(1)}')`,
              `async ${route.name}(input: Record<string, unknown>) {`,
              `  return ${context.call(serviceOf(context, route))};`,
              '}',
            ]),
          ),
          '}',
        ],
      ),
    ),
}
