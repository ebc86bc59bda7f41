import type { Pack } from '../../contract.ts'
import { chi, echo, fiber, gin, gorilla, nethttp } from '../examples/api.ts'
import { TEST_PACKAGE } from '../packages.ts'

const LIBRARIES = {
  'github.com/go-chi/chi': ['chi', 'framework'],
  'github.com/gin-gonic/gin': ['Gin', 'framework'],
  'github.com/labstack/echo': ['Echo', 'framework'],
  'github.com/gofiber/fiber': ['Fiber', 'framework'],
  'github.com/gorilla/mux': ['gorilla/mux', 'framework'],
  'github.com/julienschmidt/httprouter': ['httprouter', 'framework'],
  'github.com/go-playground/validator': ['validator', 'validation'],
  'github.com/grpc-ecosystem/grpc-gateway': ['gRPC-Gateway', 'api'],
  'google.golang.org/grpc': ['gRPC', 'api'],
  'github.com/danielgtaylor/huma': ['Huma', 'framework'],
} as const

const METHOD = 'GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|CONNECT|TRACE'
const REGISTERS = new RegExp(
  String.raw`\.(?:${METHOD}|Get|Post|Put|Patch|Delete|Any|HandleFunc|Handle)\(\s*"(?:(?:${METHOD})\s+)?/|\bhuma\.Register\(|\bgin\.IRoutes\b`,
)
// The parameters and results of handlers. Helpers have other results.
const SIGNATURES = [
  // `func (a *App) GetOrders(c echo.Context) error {`
  String.raw`\w+\s+(?:echo\.Context|\*fiber\.Ctx)\)\s*error`,
  String.raw`\w+\s+\*(?:gin|macaron|context|middleware)\.(?:API)?Context\)(?:\s*string)?`,
  // PocketBase
  String.raw`\w+\s+\*core\.RequestEvent\)\s*error`,
  String.raw`\w+\s+http\.ResponseWriter,\s*\w+\s+\*http\.Request\)(?:\s*\*(?:\w+\.)?\w+Error)?`,
  // `func (s *Server) GetOrders(ctx context.Context, r *connect.Request[v1.Orders]) (…) {`
  String.raw`\w+\s+(?:\w+\.)?Context,\s*\w+\s+\*connect\.Request\[[^{\n]*`,
  // `func Orders() http.HandlerFunc {`
  String.raw`[^\n]*\)\s*(?:http\.Handler(?=\s*\{[^}]{0,400}?\breturn\s+http\.HandlerFunc\()|\w+\.HandlerFunc|func\(\w+\s+http\.ResponseWriter,\s*\w+\s+\*http\.Request\))`,
  // Middleware: `func Logged(next http.Handler) http.Handler {`, `func (s *Server) Logged() echo.MiddlewareFunc {`
  String.raw`\w+\s+http\.Handler\)\s*http\.Handler`,
  String.raw`[^\n]*\)\s*(?:func\((?:\w+\s+)?http\.Handler\)\s*http\.Handler|gin\.HandlerFunc|macaron\.Handler|echo\.MiddlewareFunc|fiber\.Handler)`,
]
const HANDLES = new RegExp(String.raw`^func\s+(?:\([^()\n]*\)\s*)?\w+\((?:${SIGNATURES.join('|')})\s*\{`, 'm')

export const goRoutes: Pack = {
  id: 'go/api/routes',
  name: 'Go HTTP routers',
  libraries: LIBRARIES,
  layers: [{ layer: 'test', match: TEST_PACKAGE }],
  roles: [
    {
      layer: 'entry',
      registers: REGISTERS,
      handles: HANDLES,
      imports:
        /^github\.com\/(?:beego\/beego|danielgtaylor\/huma|labstack\/echo|gin-gonic\/gin|gofiber\/fiber|go-chi\/chi|gorilla\/mux)(?:\/|$)/,
    },
    // A server for another protocol than HTTP
    { layer: 'entry', uses: /\bnet\.Conn\b/ },
  ],
  example: { api: [nethttp, chi, gin, echo, fiber, gorilla] },
}
