import type { Pack } from '../../contract.ts'
import { anyPattern } from '../../shared/any-pattern.ts'
import { django } from '../examples/django.ts'
import { fastapi, flask } from '../examples/routers.ts'

// Not `env.url('ORDERS_URL', None)`
const DJANGO_PATH = '(?<!\\w|(?<!\\burls)\\.)(?:(?:re_)?path|url)\\(\\s*r?([\'"])(?:(?!\\1).)*\\1\\s*,\\s*'

export const pythonFrameworks: Pack = {
  id: 'python/api/frameworks',
  name: 'Python web frameworks',
  libraries: {
    fastapi: ['FastAPI', 'framework'],
    flask: ['Flask', 'framework'],
    starlette: ['Starlette', 'framework'],
    quart: ['Quart', 'framework'],
    litestar: ['Litestar', 'framework'],
    tornado: ['Tornado', 'framework'],
    pyramid: ['Pyramid', 'framework'],
    cherrypy: ['CherryPy', 'framework'],
    django: ['Django', 'framework'],
    djangorestframework: ['Django REST framework', 'api'],
    'django-ninja': ['Django Ninja', 'api'],
  },
  roles: [
    {
      layer: 'entry',
      registers: anyPattern(
        /^[ \t]*@\w+\.(?:get|post|put|patch|delete|api_route|route)\(\s*['"]/m,
        /=\s*(?:\w+\.)?(?:APIRouter|Blueprint|FastAPI|Flask|Litestar|Ninja\w*API|Quart|Starlette)\(/m,
        /^class\s+\w+\((?:\w+\.)?(?:MethodView|Resource(?:Detail|List|Relationship)?|RequestHandler)\)/m,
        /\.add_routes\(|\.router\.add_\w+\(|\btornado\.web\.Application\(|(?<![\w.])Route\(\s*['"]\//,
        /\(Controller\)|\broute_handlers\s*=/,
        /^[ \t]*@(?:\w+\.)*view_config\(|\bconfig\.add_route\(/m,
        /^[ \t]+@(?:cherrypy\.)?expose\b/m,
        // The blueprint may be of the application's own class.
        /^@(?:route|get|post|put|delete)\(\s*['"]\/|\.add_url_rule\(|\.add_route\(\s*f?['"]\/|\badmin\.add_view\(/m,
        // Cornice
        /=\s*(?:cornice\.)?Service\(\s*name\s*=\s*['"][^'"\n]*['"],\s*path\s*=/,
      ),
      imports: /^(?:aiohttp\.web|cherrypy|fastapi|flask|litestar|pyramid|quart|sanic|starlette|tornado)(?:\.|$)/,
      // Comments also mention requests, perhaps those that the code sends.
      uses: /\bimport\s.{0,200}\b[rR]equest\b|[(,]\s*[rR]equest\s*[:,)]|\b(?:jsonify|render_template)\(|\bRouter\(|\bself\.(?:finish|get_argument|render|set_status|write)\(/,
    },
    {
      layer: 'entry',
      registers: new RegExp(
        `${DJANGO_PATH}[\\w.]+(?:\\.as_view\\(\\))?\\s*[,)]|[rR]outer\\.register\\(|` +
          '\\bclass\\s+\\w+\\((?:[\\w.\\s]{1,100},){0,9}\\s*[\\w.]*(?:APIView|ViewSet|View)\\s*,?\\s*\\)|@api_view\\(',
      ),
      imports: /^(?:django\.(?:http|shortcuts|urls|views)|rest_framework)(?:\.|$)/,
    },
    // Django: routes that other modules provide, feeds, the pages of the administration, and WebSockets
    {
      layer: 'entry',
      registers: anyPattern(
        /^urlpatterns\s*=/m,
        /^class\s+\w+\((?:\w+\.)*(?:Feed|\w*(?:ModelAdmin|Websocket\w*Consumer))\)/m,
        /^(?:@admin|admin\.site)\.register\(|\badmin_site\.register\(/m,
        // Ariadne
        /=\s*(?:Mutation|Object|Query|Subscription)Type\(/,
      ),
    },
    // Middleware
    {
      layer: 'entry',
      registers: anyPattern(
        /^[ \t]+def\s+process_(?:exception|request|response|view)\(|\bself\.get_response\s*=|^def\s+\w+\(get_response\)|^[ \t]+async\s+def\s+__call__\(\s*self,\s*scope\b/m,
        /^class\s+\w+\([^()\n]*\b(?:BaseHTTPMiddleware|MiddlewareMixin)\b/m,
      ),
    },
    // The base class may be the application's own: `class Orders(ShopResource)`
    { layer: 'entry', uses: /^class\s+\w+\((?:\w+\.)*\w*(?:Resource|View)\)/m },
    // `manage.py` runs them, and cron jobs call it.
    { layer: 'entry', registers: /^class\s+Command\((?!\s*(?:\w+\.)*(?:ABC|BaseModel|Enum|Protocol|object)\b)/m },
    // Click and Typer
    { layer: 'entry', registers: /^@(?:click|\w*(?:app|cli|typer))\.(?:command|group)\(/m },
  ],
  example: { api: [fastapi, flask, django] },
}
