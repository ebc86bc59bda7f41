import type { Pack } from '../../contract.ts'

export const goSwagger: Pack = {
  id: 'go/api/swagger',
  name: 'go-swagger',
  libraries: { 'github.com/go-openapi/runtime': ['go-swagger', 'api'] },
  // `func (o *orders) List(params operations.ListParams) middleware.Responder {`
  roles: [
    {
      layer: 'entry',
      handles:
        /^func\s+(?:\([^()\n]*\)\s*)?\w+\((?:\w+\s+context\.Context,\s*)?\w+\s+\w+\.\w+Params\b[^()\n]*\)\s*middleware\.Responder\s*\{/m,
    },
  ],
}
