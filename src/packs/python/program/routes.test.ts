/*
 * Runs small Python programs through `pythonProgram` and compares the routes that it finds with
 * lists of expected ones. A program is a single text in which lines such as `=== shop/app.py`
 * start a file, and `found` splits it, offers the files as sources and adds the line of each
 * route. The first table checks lines and handlers in one file, while the second one uses
 * `routesOf` to compare sorted methods and paths of whole projects. The last tests cover modules
 * loaded from a folder, the lines that belong to a route of a class, imports in a circle, and code
 * that is expensive to read. Each call builds its own files, so no test depends on another.
 */
import { expect, test } from 'vitest'
import { keeping } from '../../../../common/once.ts'
import { pythonProgram } from './routes.ts'

// As git reads it.
const ERE = new RegExp(pythonProgram.ere.replaceAll('[[:space:]]', '\\s'), 'm')

/**
 * Returns the routes in the order in which `pythonProgram` reports them, each with the number of
 * its line. Nothing is sorted or merged here, so a test that compares this result directly also
 * checks the order and finds duplicates.
 */
function found(program: string) {
  // A heading must be at the start of a line and have a space after the three signs, so `a === b`
  // inside a file doesn't split it. What comes before the first heading is dropped: the programs
  // in backquotes start with an empty line, and that piece has no path. If two headings have the
  // same path, the later file replaces the earlier one.
  const texts = new Map(
    program.split(/^=== /m).flatMap((each) => {
      const [, path, text] = /^(\S+)\n([\s\S]*)$/.exec(each) ?? []
      return path ? [[path, text ?? ''] as const] : []
    }),
  )
  // A path that isn't in the program gives an empty text instead of an error, so the code under
  // test may ask for files that don't exist.
  const textOf = (file: string) => texts.get(file) ?? ''
  // Contains each file, including those without any sign of a route, in the order of the program.
  const all = [...texts.keys()]
  // Stands for a real project. `files` only has the files whose text matches the search pattern of
  // `pythonProgram`, so the tests also notice when this pattern misses a file that matters. A file
  // that doesn't match, such as one with only settings, can still be read through `textOf` and
  // `codeOf` when another file leads to it.
  const sources = {
    files: all.filter((file) => ERE.test(textOf(file))),
    textOf,
    codeOf: keeping((file) => pythonProgram.translate(textOf(file), file)),
    // Searches all files for plain text, not only those in `files`, and one of the names is
    // enough. A name inside a longer word or in a comment counts, too, so the result may have more
    // files than those that really use the name.
    filesWith: (names: readonly string[]) => all.filter((file) => names.some((name) => textOf(file).includes(name))),
  }
  // The second argument has the paths of all files, because imports such as `from .settings import
  // BASE_PATH` lead to files that the search pattern doesn't select.
  const routes = pythonProgram.routesOf(sources, new Set(all))
  const lineOf = (file: string, at: number) => textOf(file).slice(0, at).split('\n').length
  // Positions count from the start of the route's own file, so the line must be computed with the
  // text of `route.file`, which may be another file than the one that mounts the route.
  return routes.map((route) => ({ ...route, line: lineOf(route.file, route.code.from) }))
}

// Unknown settings are dropped later.
const pathOf = (field: string) => field.replace(/^\/\|[^|]*\|\/?/, '/')

/**
 * Reduces routes to texts such as `GET /orders/:id`, without lines and handlers. The set removes
 * routes that are found twice, and sorting makes the result independent of the order of files. The
 * expected lists must have the same order, which compares characters by their code: a space comes
 * before a slash, so `GET /terms` is before `GET/POST /login`, and a colon comes before letters,
 * so `/:tag/open` is before `/api/shop/orders`.
 */
const routesOf = (program: string): string[] =>
  [...new Set(found(program).map(({ root, field }) => `${root} ${pathOf(field)}`))].sort()

test.each([
  ['@app.get("/orders/{id:int}", response_model=Order)\ndef show(id): ...', ['1 GET /orders/:id show']],
  ['@bp.route(\n  "/<int:id>", methods=["GET", "POST"])\ndef show(id): ...', ['1 GET /:id show', '1 POST /:id show']],
  ['@bp.route(\'/<regex("[a-z]+:[0-9]+"):tag>\')\ndef show(tag): ...', ['1 GET /:tag show']],
  ['app.route("/ping", methods=["POST"])(ping)\ndef ping(): ...', ['1 POST /ping ping']],
  ['@orders.route("/<id>", "/one/<id>")\nclass Order(Resource): ...', ['1 ALL /:id', '1 ALL /one/:id']],
  ['@orders.route("/<id>")\nclass Order(Page): ...', []],
  ['@slack.options("order-menu")\ndef menu(): ...', []],
  ['session.get("/orders", timeout=3)\nassert client.post("/orders", data).ok', []],
  ['@router.websocket("/ws")\ndef feed(): ...', ['1 WS /ws feed']],
  ['@app.route("/orders", methods=METHODS)\ndef place(): ...\nMETHODS = ["PUT"]', ['1 ALL /orders place']],
  [
    'def protected(method, path):\n  def add(fn):\n    return method(path)(check(fn))\n  return add\napp = FastAPI()\n@protected(app.post, "/x")\ndef place(): ...',
    ['6 POST /x place'],
  ],
  [
    'def add(url, view):\n  app.add_url_rule("%s/<id>" % url, view_func=view)\nadd("/orders", show)\ndef show(id): ...',
    ['3 GET /orders/:id show'],
  ],
  [
    'class Order(Resource): ...\nclass User(Resource): ...\nROUTES = [\n  (Order, "/orders"),\n  (User, "/users"),\n]\nfor row in ROUTES:\n  api.add_resource(*row)',
    ['4 ALL /orders', '5 ALL /users'],
  ],
  [
    'if __name__ == "__main__":\n  app = FastAPI()\n  if os.getenv("JOIN", "no") == "yes":\n    @app.post("/users")\n    def join(): ...',
    ['4 POST /users join'],
  ],
  ['class News(Feed):\n  def items(self): ...\nurlpatterns = [path("news/", News())]', ['3 ALL /news']],
  ['class Access:\n  def add_resource(self, name, kind): ...\nAccess().add_resource(order.name, "order")', []],
  ['class Orders(ModelAdmin):\n  def add_view(self, request, url=""):\n    return super().add_view(request, url)', []],
  ['class OrderAdminMixin:\n  def get_urls(self):\n    return [path("import/", load)]', []],
  ['with (open(a) as x, open(b) as y,): pass\n@app.get("/after")\ndef after(): ...', ['2 GET /after after']],
])('%s', (text, routes) => {
  // All rows use the same file name. The heading isn't part of the file, so the line numbers in
  // the rows count from the first line of the text.
  const all = found(`=== shop/app.py\n${text}`)
  // A route of a class has no name of a handler here. `join` turns the missing name into an empty
  // text, which leaves a space at the end, and `trim` removes it: `1 ALL /:id`. The paths are
  // compared as they are, without `pathOf`, and in the order of the result, so `GET` comes before
  // `POST` in the row with both methods because the code lists them so.
  expect(
    all.map(({ line, root, field, handledBy }) => [line, root, field, handledBy?.code.name].join(' ').trim()),
  ).toEqual(routes)
})

// Each row has a title, the files of a project and all of its routes. The lists are complete, so
// an extra route fails a test as much as a missing one. Paths are put together across files: in
// the row with a prefix from the settings, `/api/v1` from `config.py`, `/orders` and `/items` from
// two routers and `/{id:int}` from the decorator give `/api/v1/orders/items/:id`. `ALL` means that
// the code doesn't limit the methods, and `GET/DELETE` is one route with two methods. Backslashes
// are doubled because the programs are in template literals, so `\\d` is `\d` in Python.
test.each([
  [
    'Django, with views and decorators that reject other methods',
    `
=== shop/urls.py
from . import views

urlpatterns = [
    path('orders', views.orders),
    path('carts', views.carts),
    path('tags', views.tags),
    path('users', views.users),
    path('pages', views.pages),
]
=== shop/limits.py
def only(*methods):
    def decorator(view):
        @wraps(view)
        def wrapper(request, *args):
            if request.method == 'OPTIONS':
                response = HttpResponse(status=204)
            elif request.method in methods:
                response = view(request, *args)
            else:
                response = HttpResponse(status=405)
            return response
        return wrapper
    return decorator
=== shop/views.py
from .limits import only

@login_required
def orders(request):
    if not request.user.is_staff:
        return HttpResponse(status=403)
    if request.method == 'DELETE':
        return clear()
    elif request.method in ('GET', 'HEAD'):
        return JsonResponse(all_orders())
    raise MethodNotAllowed(request.method)

def carts(request):
    if request.method != 'POST':
        return HttpResponseBadRequest()
    cart = get_object_or_404(Cart)
    return JsonResponse(cart)

@only('POST', 'PUT')
def tags(request):
    return save(request)

def users(request):
    if request.method == 'POST':
        return create(request)
    return render(request, 'users.html')

def pages(request):
    if request.method == 'GET' and not request.user.is_staff:
        return HttpResponseNotFound()
    return render(request, 'pages.html')
`,
    ['ALL /pages', 'ALL /users', 'GET/DELETE /orders', 'POST /carts', 'POST/PUT /tags'],
  ],
  [
    'FastAPI, with functions that each have a router of the same name',
    `
=== shop/__init__.py
=== shop/main.py
from shop.routes import carts, orders
app = FastAPI()
app.include_router(orders(), prefix="/orders")
app.include_router(carts(), prefix="/carts")
=== shop/routes.py
def orders():
    router = APIRouter()

    @router.get("/open")
    def list_open():
        return []

    return router


def carts():
    router = APIRouter(prefix="/all")

    @router.post("/")
    def add():
        return 1

    return router
`,
    ['GET /orders/open', 'POST /carts/all'],
  ],
  [
    'FastAPI, with a prefix from the settings, a parameter in a prefix, and a mounted application',
    `
=== app/main.py
from app.api import api_router
from app.core.config import settings

backoffice = FastAPI()

@backoffice.get("/")
def index():
    return {}

app = FastAPI()
app.include_router(api_router, prefix=settings.API_V1_STR)
app.mount("/backoffice", app=backoffice)
=== app/core/config.py
class Settings(BaseSettings):
    API_V1_STR: str = "/api/v1"
=== app/api/__init__.py
from app.api import Stock, orders, users

api_router = APIRouter()
api_router.include_router(orders.router)
api_router.include_router(Stock.router, prefix="/stock")
api_router.include_router(
    users.admin_router,
    dependencies=[Depends(admin)],
    prefix="/{shop}/admins",
)
=== app/api/orders.py
router = APIRouter(prefix="/orders")
items = APIRouter(prefix="/items")

@items.get(
    "/{id:int}",
)
def show(id: int):
    return {}

router.include_router(items)
=== app/api/Stock.py
router = APIRouter()

@router.get("/left")
def left():
    return {}
=== app/api/users.py
router = APIRouter()
admin_router = APIRouter()

@admin_router.post("")
def add():
    return {}
`,
    ['GET /api/v1/orders/items/:id', 'GET /api/v1/stock/left', 'GET /backoffice', 'POST /api/v1/:shop/admins'],
  ],
  [
    'Flask, with routes in another module than their blueprint',
    `
=== shop/__init__.py
def create_app():
    app = Flask(__name__)
    from shop.orders import bp as orders_bp
    app.register_blueprint(orders_bp, url_prefix='/v1')
    return app
=== shop/orders/__init__.py
from flask import Blueprint

bp = Blueprint('orders', __name__, url_prefix='/orders')

from shop.orders import routes
=== shop/orders/routes.py
from shop.orders import bp

@bp.route('/<int:id>', methods=['PUT'])
def edit(id):
    return {}

def show(id):
    return {}

bp.add_url_rule('/<int:id>', view_func=show)

class Items(Resource):
    def get(self, id):
        return {}

    def post(self):
        return {}

api = Api(bp)
api.add_resource(Items, '/items', '/items/<int:id>')
`,
    ['GET /v1/:id', 'GET /v1/items/:id', 'POST /v1/items', 'PUT /v1/:id'],
  ],
  [
    'Django, with named and inline route tables, routers, and examples in a docstring',
    `
=== shop/urls.py
"""Examples:
    1. Add an import:  from my_app import views
    2. Add a URL to urlpatterns:  path('', views.home, name='home')
"""
from django.urls import include, path, re_path
from rest_framework.routers import DefaultRouter
from shop import views

router = DefaultRouter()
router.register(r'orders', views.OrderViewSet)

item_patterns = [
    path('<int:pk>/', views.item),
]

urlpatterns = [
    re_path(r'^api/', include([
        path('health/', views.health),
        path('auth/', include('allauth.headless.urls')),
        *router.urls,
        path('users/', include('users.urls', namespace='users')),
    ])),
    path('items/', include((item_patterns, 'items'))),
    # path('old/', views.old),
]
=== users/urls.py
from django.conf.urls import url
from django.views.decorators.csrf import csrf_exempt
from . import views

urlpatterns = [
    url(r'^feed/?$', csrf_exempt(views.feed)),
    url(r'^(?P<name>[-\\w]+)/photos/$', views.photos),
    url(r'^badges/v2\\.[a-z]{2}\\.js$', views.badge),
    url(r'^files/(?P<path>.*)$', views.file),
    url(r'^tags/(?P<name>.*)/$', views.tag),
    url(r'^notes/(new|old)/((?:a|b)\\d+)/(\\d+/)?$', views.notes),
    path('downloads/<path:name>', views.download),
    path('downloads/<path:name>/size', views.size),
]
=== users/views.py
@require_POST
def feed(request):
    return None

def notes(request, kind, id, page=None):
    return None
`,
    [
      'ALL /api/health',
      'ALL /api/orders',
      'ALL /api/users/:name/photos',
      'ALL /api/users/badges/v2.*.js',
      'ALL /api/users/downloads/*',
      'ALL /api/users/downloads/:name/size',
      'ALL /api/users/files/*',
      'ALL /api/users/notes/:kind/:id',
      'ALL /api/users/tags/:name',
      'ALL /items/:pk',
      'POST /api/users/feed',
    ],
  ],
  [
    'FastAPI, with prefixes that a loop computes or that come from settings, and imported modules and lists',
    `
=== shop/main.py
import importlib
import os
from shop import users
from shop.lists import ROUTERS
from shop.settings import get_settings

app = FastAPI()
settings = get_settings()
base = os.environ.get('BASE') or '/v1'
for name in ['orders', 'carts']:
    module = importlib.import_module(f'shop.{name}')
    path = f'/{name}'
    app.include_router(module.router, prefix=base + path)
pages = {'/pages': users.pages}
for path, router in pages.items():
    app.include_router(router, prefix=path)
for router, prefix in ROUTERS:
    app.include_router(router, prefix=prefix)
app.include_router(users.admins, prefix=get_settings().admin_path)
app.include_router(users.guests, prefix=settings.guest_path)
env = environ.Env()
app.include_router(users.helpers, prefix=env('HELP_PATH', default='/help'))
=== shop/settings.py
class Settings(BaseSettings):
    admin_path: str = '/admin'
    guest_path: str = Field('/guest', env='GUEST_PATH')
=== shop/lists.py
from shop import stock
ROUTERS = [(stock.router, '/stock')]
=== shop/orders.py
router = APIRouter()
@router.get('/{id}')
def show(id): ...
=== shop/carts.py
router = APIRouter()
@router.post('/')
def add(): ...
=== shop/stock.py
router = APIRouter()
@router.get('/')
def all(): ...
=== shop/users.py
pages = APIRouter()
admins = APIRouter()
guests = APIRouter()
helpers = APIRouter()
@pages.get('/a')
def page(): ...
@admins.get('/b')
def admin(): ...
@guests.get('/c')
def guest(): ...
@helpers.get('/d')
def helper(): ...
`,
    [
      'GET /admin/b',
      'GET /guest/c',
      'GET /help/d',
      'GET /pages/a',
      'GET /stock',
      'GET /v1/orders/:id',
      'POST /v1/carts',
    ],
  ],
  [
    'Django, with the path of an address from the settings',
    `
=== shop/urls.py
from urllib.parse import urlparse
from django.conf import settings
from django.urls import path
from shop import views

prefix = ''
if part := urlparse(settings.SITE).path.lstrip('/'):
    prefix = f'{part}/'
urlpatterns = [
    path(f'{prefix}orders/', views.orders),
    path(urlparse('https://example.com/shop?all').path + '/items/', views.items),
]
=== shop/views.py
def orders(request): ...
def items(request): ...
`,
    ['ALL /orders', 'ALL /shop/items'],
  ],
  [
    'Django, with classes in others, a package next to a module, and views that a function gets',
    `
=== shop/urls.py
from shop.tables import order_urls
from . import views
urlpatterns = order_urls('shop', views)
=== shop/tables.py
def order_urls(name, order_views):
    urls = [
        path('orders/', order_views.order_list),
        path('orders/<pk>/', order_views.OrderView.Row.as_view()),
    ]
    return urls
=== cart/urls.py
def order_urls(name, order_views):
    return [path('carts/', order_views.cart_list)]
urlpatterns = order_urls('cart', cart_views)
=== shop/views.py
=== shop/views/__init__.py
from .orders import *
=== shop/views/orders.py
class OrderView(APIView):
    def post(self, request): ...

    class Row(APIView):
        def put(self, request, pk): ...
        def delete(self, request, pk): ...

order_list = OrderView.as_view()
`,
    ['ALL /carts', 'DELETE /orders/:pk', 'POST /orders', 'PUT /orders/:pk'],
  ],
  [
    'FastAPI, with routers on routers of the same file, and an application on another',
    `
=== shop/main.py
from .api import api_router
app = FastAPI()
api = FastAPI()
api.include_router(api_router)
app.mount("/v1", app=api)
=== shop/api.py
from shop.orders import router as order_router
api_router = APIRouter()
shop_router = APIRouter(prefix="/{shop}")
shop_router.include_router(order_router, prefix="/orders")
api_router.include_router(shop_router, dependencies=[Depends(get_user)])
=== shop/orders.py
router = APIRouter()
@router.get("/{id}")
def show(id): ...
`,
    ['GET /v1/:shop/orders/:id'],
  ],
  [
    'Flask, with lists from other files, and functions that mount a router or add routes to it',
    `
=== shop/__init__.py
import shop.views as views
from .tables import ROUTES, blueprints

def add(app, blueprint, path='/v1'):
    app.register_blueprint(blueprint, url_prefix=path + '/shops')
    app.register_blueprint(blueprint, url_prefix=path)

views.orders.register_blueprint(views.items, url_prefix='/<int:order>/items')
add(app, views.orders)
def add_all(blueprints):
    for blueprint in blueprints:
        app.register_blueprint(blueprint, url_prefix='/v2')

add_all(blueprints)
api = Api(app, prefix='/v3')
for row in ROUTES:
    api.add_resource(*row)

def resource(*paths):
    def add(view):
        api.add_resource(view, *paths)
    return add
=== shop/views.py
orders = Blueprint('orders', __name__)
items = Blueprint('items', __name__)
carts = Blueprint('carts', __name__, url_prefix='/carts')
wishes = Blueprint('wishes', __name__, url_prefix='/wishes')

@orders.route('/orders')
def list_orders(): ...

@items.route('/')
def list_items(): ...

def add_lines(blueprint):
    blueprint.add_url_rule(u'/lines', view_func=list_lines, methods=[u'GET'])

add_lines(carts)
add_lines(wishes)
=== shop/users.py
users = Blueprint('users', __name__)

@users.route('/users')
def list_users(): ...
=== shop/tables.py
from .stock import Stock
from . import users

blueprints = [users.users]
ROUTES = [
    (Stock, '/stock/<sku>'),
]
=== shop/stock.py
from shop import resource

class Stock(Resource):
    def get(self, sku): ...

@resource('/offers')
class Offers(Base):
    def get(self): ...
`,
    [
      'GET /carts/lines',
      'GET /v1/:order/items',
      'GET /v1/orders',
      'GET /v1/shops/:order/items',
      'GET /v1/shops/orders',
      'GET /v2/users',
      'GET /v3/offers',
      'GET /v3/stock/:sku',
      'GET /wishes/lines',
    ],
  ],
  [
    'Django Ninja Extra and Flask-AppBuilder, with decorated methods',
    `
=== shop/urls.py
from django.urls import path
from shop.api import api
urlpatterns = [path('api/', api.urls)]
=== shop/api.py
from ninja_extra import NinjaExtraAPI, api_controller, http_get, route
@api_controller('/orders', tags=['Orders'])
class Orders:
    @http_get('/{id}')
    def show(self, id): ...
    @route.post('/all')
    def add(self): ...
api = NinjaExtraAPI()
api.auto_discover_controllers()
=== pages/views.py
from flask_appbuilder import BaseView, expose
class Users(BaseView):
    route_base = '/users'
    @expose('/<string:name>/', methods=['POST'])
    def edit(self, name): ...
`,
    ['GET /api/orders/:id', 'POST /api/orders/all', 'POST /users/:name'],
  ],
  [
    'web.py, Falcon, Bottle, aiohttp and NiceGUI',
    `
=== web_app.py
import web
urls = (
    r'/orders/(\\d+)', 'Order',
    '/users', 'users.User',
)
class Order:
    def GET(self, id): ...
    def helper(self): ...
web.application(urls, globals()).run()
=== users.py
class User:
    def POST(self): ...
=== shops.py
def on_get(req, resp): ...
def on_delete(req, resp): ...
=== falcon_app.py
import falcon
import shops
class Things:
    def on_post(self, req, resp): ...
    def on_get_one(self, req, resp, id): ...
app = falcon.App()
app.add_route('/things', Things())
app.add_route('/things/{id}', Things(), suffix='one')
app.add_route('/shops', shops)
=== bottle_app.py
from bottle import Bottle
app = Bottle()
def save(id): ...
app.route('/bottles/<id:int>', 'PUT', save)
=== aiohttp_app.py
from aiohttp import web
app = web.Application()
async def remove(request): ...
app.router.add_resource('/files/{name}').add_route('DELETE', remove)
=== pages.py
from nicegui import ui
@ui.page('/about')
def about(): ...
`,
    [
      'DELETE /files/:name',
      'DELETE /shops',
      'GET /about',
      'GET /orders/*',
      'GET /shops',
      'GET /things/:id',
      'POST /things',
      'POST /users',
      'PUT /bottles/:id',
    ],
  ],
  [
    'Tornado, with tables of functions that a loader finds by their names',
    `
=== app.py
from tornado.web import Application
class Shop(Application):
    def __init__(self, context):
        handlers = []
        for name in context.config.HANDLER_LISTS:
            handlers.extend(context.importer.load(name, 'get_handlers')(context))
        super().__init__(handlers)
=== orders.py
from tornado.web import RequestHandler
class OrderHandler(RequestHandler):
    def get(self): ...
def get_handlers(context):
    if not context.config.ORDERS:
        return []
    return [(r'/orders/?', OrderHandler, {'context': context})]
`,
    ['GET /orders'],
  ],
  [
    'Flask-RESTX, with namespaces at their names and at other paths',
    `
=== shop/__init__.py
from .orders import orders
from .users import ns as users

bp = Blueprint('api', __name__, url_prefix='/v1')
api = Api(app=bp, title='Shop')
api.add_namespace(orders)
api.add_namespace(users, '/people')
api.init_app(Flask(__name__))
stock = api.namespace('stock', description='Items')

@stock.route('/<sku>')
class Item(Resource):
    def get(self, sku): ...
=== shop/orders.py
orders = Namespace('orders', path='')

@orders.route('/', endpoint='all')
class Orders(Resource):
    def get(self): ...
=== shop/users.py
ns = Namespace('users', path='/users')

@ns.route('/<id>')
class User(Resource):
    def get(self, id): ...
`,
    ['GET /v1/orders', 'GET /v1/people/:id', 'GET /v1/stock/:sku'],
  ],
  [
    'Flask, with a path from the settings that a function gets, and classes with the same name',
    `
=== shop/__init__.py
from shop import api
from shop.admin import admin

def create_app():
    app = Flask(__name__)
    app.register_blueprint(admin, url_prefix=app.config['ADMIN'])
    app.register_blueprint(admin, url_prefix='/old')
    api.register(app, path=app.config.get('API'))
=== shop/settings.py
DEFAULTS = {
    'ADMIN': '/backoffice',
    'API': '/api',
}
=== shop/admin.py
admin = Blueprint('admin', __name__)

@admin.route('/users')
def users(): ...
=== shop/api/__init__.py
from shop.api import v1 as latest

def register(app, path):
    app.register_blueprint(latest.blueprint, url_prefix=f'{path}/v{int(latest.VERSION)}')
=== shop/api/v1.py
VERSION = 1.0
blueprint = Blueprint('v1', __name__)
api = Api(blueprint)

@api.route('/orders')
class Order(Resource):
    def get(self): ...

@api.route('/orders/<id>')
class Order(Resource):
    def delete(self, id): ...
`,
    ['DELETE /api/v1/orders/:id', 'GET /api/v1/orders', 'GET /backoffice/users', 'GET /old/users'],
  ],
  [
    'FastAPI, with functions that create the routes of several routers',
    `
=== shop/main.py
from .crud import create_router
from .users import users

app.include_router(create_router(Order, prefix='/orders'), prefix='/api')
app.include_router(create_router(Item, '/items'))
app.include_router(users)
=== shop/users.py
from .crud import add_routes
users = APIRouter(prefix='/users')
add_routes(users)
=== shop/stock.py
from .crud import add_routes
stock = APIRouter(prefix='/stock')
add_routes(stock)
=== shop/crud.py
def create_router(model, prefix):
    router = APIRouter(prefix=prefix)

    @router.get('/{id}')
    def show(id): ...

    return router

def add(router, path, handler, **options):
    router.add_api_route(path, handler, **options)

def add_routes(router):
    add(router, '/all', list_all, methods=['POST'])
`,
    ['GET /api/orders/:id', 'GET /items/:id', 'POST /stock/all', 'POST /users/all'],
  ],
  [
    'Tornado, with a parameter from another file that contains its slash',
    `
=== shop/pages.py
from tornado.web import RequestHandler
from .paths import path_regex

class Files(RequestHandler):
    def get(self, path): ...

handlers = [(r"/api/files%s/all" % path_regex, Files)]
=== shop/paths.py
path_regex = r"(?P<path>(?:(?:/[^/]+)+|/?))"
`,
    ['GET /api/files/:path/all'],
  ],
  [
    'Tornado, with a prefix that a function adds to each row',
    `
=== hub/app.py
from jupyterhub.utils import url_path_join
from tornado import web
from urllib.parse import urlparse
from traitlets import Dict, Unicode

class Orders(web.RequestHandler):
    def get(self): ...

class Hub(Application):
    base_url = Unicode('/', config=True)
    shops = Dict({'de': 1, 'fr': 2})

    @staticmethod
    def with_prefix(prefix, handlers):
        for i, row in enumerate(handlers):
            cells = list(row)
            cells[0] = url_path_join(prefix, row[0])
            handlers[i] = tuple(cells)
        return handlers

    def initialize(self):
        callback = os.getenv('CALLBACK') or url_path_join('https://shop.example', self.base_url, 'callback')
        handlers = [(r'/orders', Orders), (urlparse(callback).path, Orders)]
        for shop in self.shops:
            handlers += [(rf'/({shop})/(.+)', Orders)]
        web.Application(self.with_prefix(self.base_url, handlers))
`,
    ['GET /callback', 'GET /de/*', 'GET /fr/*', 'GET /orders'],
  ],
  [
    'Pyramid, with an own decorator for views',
    `
=== shop/config.py
import venusian

def api_view(versions, **settings):
    def callback(context, name, view):
        add_api_view(context.config, view, versions, **settings)

    def wrapper(wrapped):
        venusian.attach(wrapped, callback, category='pyramid')
        return wrapped
    return wrapper

def add_api_view(config, view, versions, **settings):
    settings.setdefault('renderer', 'json')
    for version in versions:
        config.add_view(view=view, **settings)
=== shop/orders.py
from .config import api_view

@api_view(versions=['v1', 'v2'], route_name='orders', request_method='POST')
def place(request): ...
=== shop/routes.py
def includeme(config):
    config.add_route('orders', '/api/orders')
`,
    ['POST /api/orders'],
  ],
  [
    'FastAPI, with routers that a package imports when they are needed',
    `
=== shop/main.py
from .api import orders_router
app = FastAPI()
app.include_router(orders_router, prefix='/api')
=== shop/api/__init__.py
EXPORTS = {'orders_router': ('shop.api.orders', 'router')}

def __getattr__(name):
    target = EXPORTS.get(name)
    if target is None:
        raise AttributeError(name)
    module, member = target
    return getattr(__import__(module, fromlist=[member]), member)
=== shop/api/orders.py
router = APIRouter()

@router.get('/orders')
def show(): ...
`,
    ['GET /api/orders'],
  ],
  [
    'FastAPI, with a setting that replaces a path, and a cached application',
    `
=== shop/main.py
from .settings import BASE_PATH
CACHE = {}

def create_api(key, ignore_cache=False):
    if key in CACHE and not ignore_cache:
        return CACHE[key]
    api = FastAPI()
    @api.get('/orders')
    def show(): ...
    return api

def create_app(key):
    app = FastAPI()
    api = create_api(key)
    if BASE_PATH:
        app.mount(BASE_PATH.value(), app=api)
    else:
        app.mount('/api', app=api)
    return app
`,
    ['GET /api/orders'],
  ],
  [
    'Flask, with a flag that depends on a setting',
    `
=== shop/main.py
def create_app(config):
    app = Flask(__name__)
    if config.is_full():
        app.config['READ_ONLY'] = False
    else:
        app.config['READ_ONLY'] = True
    if not app.config['READ_ONLY']:
        from .admin import admin
        app.register_blueprint(admin, url_prefix='/admin')
=== shop/admin.py
admin = Blueprint('admin', __name__)

@admin.route('/orders')
def show(): ...
`,
    ['GET /admin/orders'],
  ],
  [
    'Django, with tables that applications register when they start, also in another project',
    `
=== core/src/shop/__init__.py
=== core/src/shop/registry.py
class Registry:
    def __init__(self):
        self.items = {}

    def register(self, item):
        self.items[item.type] = item

    @property
    def urls(self):
        found = []
        for item in self.items.values():
            found += item.get_urls()
        return found

registry = Registry()
=== core/src/shop/urls.py
from django.urls import include, path
from shop.registry import registry
urlpatterns = [path('api/', include('shop.api_urls'))]
=== core/src/shop/api_urls.py
from django.urls import path
from shop.registry import registry
urlpatterns = [path('health/', health)] + registry.urls
=== plugins/src/orders/__init__.py
=== plugins/src/orders/apps.py
class OrdersConfig(AppConfig):
    def ready(self):
        from shop.registry import registry
        from .plugin import OrdersPlugin
        registry.register(OrdersPlugin())
=== plugins/src/orders/plugin.py
from django.urls import path

class OrdersPlugin:
    type = 'orders'

    def get_urls(self):
        return [path('orders/', show)]
`,
    ['ALL /api/health', 'ALL /api/orders'],
  ],
  [
    'Django, with a router whose class adds routes, and the root view of another one',
    `
=== shop/routers.py
from django.urls import path
from rest_framework.routers import DefaultRouter, SimpleRouter

class Orders(ReadOnlyModelViewSet): ...
class Users(ListModelMixin, GenericViewSet): ...

class Router(SimpleRouter):
    def __init__(self):
        super().__init__()
        self.views = []

    def get_urls(self):
        urls = super().get_urls()
        urls.extend(self.views)
        return urls

    def register_view(self, prefix, view):
        self.views.append(path(f'{prefix}/', view))

router = Router()
router.register('orders', Orders)
router.register_view('filters', show_filters)
listed = DefaultRouter()
listed.register('users', Users)
all_routes = DefaultRouter()
all_routes.registry.extend(listed.registry)
=== shop/urls.py
from django.urls import include, path
from .routers import all_routes, listed, router
urlpatterns = [
    path('api/', include(router.urls)),
    path('v1/', include(all_routes.urls)),
    path('root/', listed.get_api_root_view()),
]
`,
    ['ALL /api/filters', 'ALL /root', 'GET /api/orders', 'GET /api/orders/:pk', 'GET /v1/users'],
  ],
  [
    'Django, with an old table, a router that makes all entries itself, and a view for a single action',
    `
=== shop/urls.py
from django.conf.urls import include, patterns, url
from django.conf.urls.i18n import i18n_patterns
from django.conf.urls.static import static
from django.urls import URLResolver
from django.urls.resolvers import RegexPattern
from .languages import in_languages
from .routers import Router
from .views import Orders

router = Router()
router.register('orders', Orders)
urlpatterns = static('/media/')
urlpatterns += patterns(
    '',
    url(r'^api/', include(router.urls)),
    url(r'^orders/archive$', Orders.view_of('archive')),
)
urlpatterns += i18n_patterns(url(r'^help$', show_help))
urlpatterns += in_languages(url(r'^terms$', show_terms))
urlpatterns.append(URLResolver(RegexPattern(r'^shop/'), [url(r'^cart$', show_cart)]))

def for_users(view):
    def checked(request):
        return view(request)
    return checked

class Total(View):
    def get(self, request): ...

urlpatterns += [url(r'^total$', for_users(Total.as_view()))]
=== shop/languages.py
import django.urls
class LanguagePattern(django.urls.LocalePrefixPattern): ...
def in_languages(*entries, prefix_default_language=True):
    if not settings.USE_I18N:
        return list(entries)
    return [django.urls.URLResolver(LanguagePattern(prefix_default_language=prefix_default_language), list(entries))]
=== shop/routers.py
from rest_framework.routers import BaseRouter

class Router(BaseRouter):
    def get_urls(self):
        return [url(route.url, view.as_view()) for route, view in self.registry]
=== shop/views.py
from rest_framework.viewsets import ReadOnlyModelViewSet

class Orders(ReadOnlyModelViewSet):
    @classmethod
    def view_of(cls, action):
        return cls.as_view(dict(getattr(cls, action).mapping))

    @action(methods=['post'], detail=False, url_path='old')
    def archive(self, request): ...
`,
    [
      'ALL /:lang/help',
      'ALL /:lang/terms',
      'ALL /shop/cart',
      'GET /api/orders',
      'GET /api/orders/:pk',
      'GET /total',
      'POST /api/orders/old',
      'POST /orders/archive',
    ],
  ],
  [
    'Flask, with a class and a function in the function that creates the application',
    `
=== shop/__init__.py
from flask import Flask
from flask.views import MethodView

class Orders(MethodView):
    def get(self): ...
    def post(self): ...

def create_app():
    app = Flask(__name__)
    orders = Orders.as_view('orders')
    app.add_url_rule('/orders', view_func=orders)

    def status():
        return 'ok'

    app.add_url_rule('/status', view_func=status)

    @app.route('/health')
    def health():
        return 'ok'

    return app
`,
    ['GET /health', 'GET /orders', 'GET /status', 'POST /orders'],
  ],
  [
    'Flask, with a class that adds the routes to its own blueprint',
    `
=== shop/main.py
from .app import api
api.add_resource(Orders, '/orders')

class Orders(Resource):
    def get(self): ...
=== shop/app.py
from .service import Service
app = Flask(__name__)
api = Service(app)
=== shop/service.py
class Service:
    def __init__(self, app):
        self.blueprint = Blueprint('api', __name__, url_prefix='/api')
        app.register_blueprint(self.blueprint)

    def add_resource(self, view, path):
        self.blueprint.add_url_rule(path, view_func=view.as_view('view'))
`,
    ['GET /api/orders'],
  ],
  [
    'Flask-Classful, with methods that are named after their routes',
    `
=== shop/orders.py
from .base import ShopView

orders = Blueprint('orders', __name__)

class OrderView(ShopView):
    route_base = 'orders'

    def index(self): ...

    @route('/open', methods=['GET', 'POST'])
    def find(self): ...

    def _load(self): ...

OrderView.register(orders)

class Cache:
    def get(self, key): ...

Cache.register(app)
=== shop/base.py
from flask_classful import FlaskView

class ShopView(FlaskView):
    route_prefix = '/v1/<shop>/'

    def get(self, id, shop=None, **options): ...
=== shop/main.py
from .orders import orders
app.register_blueprint(orders, url_prefix='/api')
`,
    [
      'GET /api/v1/:shop/orders',
      'GET /api/v1/:shop/orders/:id',
      'GET /api/v1/:shop/orders/open',
      'POST /api/v1/:shop/orders/open',
    ],
  ],
  [
    'Pyramid, with views that name their routes',
    `
=== shop/routes.py
def includeme(config):
    config.add_route('order', '/orders/{id}')
    config.add_route('orders', pattern='/orders')
=== shop/views.py
from pyramid.view import view_config, view_defaults

@view_config(route_name='orders', request_method=('GET', 'POST'))
def orders(request): ...

@view_defaults(route_name='order')
class Order:
    @view_config(request_method='PUT')
    def edit(self): ...

    @view_config(route_name='orders')
    def all(self): ...

class OldOrder(Order):
    @view_config(request_method='PATCH')
    def restore(self): ...

@view_config(route_name='unknown')
def unknown(request): ...

config.add_view(remove, route_name='order', request_method='DELETE')
`,
    ['ALL /orders', 'DELETE /orders/:id', 'GET /orders', 'PATCH /orders/:id', 'POST /orders', 'PUT /orders/:id'],
  ],
  [
    'Pyramid, with methods that the program adds to the configuration',
    `
=== shop/main.py
from pyramid.config import Configurator

def main(settings):
    config = Configurator(settings=settings)
    config.include('.pages')
    config.include('.routes')
    return config.make_wsgi_app()
=== shop/pages.py
def add_page(config, name, route, template, route_kw=None):
    config.add_route(name, route, **(route_kw or {}))
    config.add_view(renderer=template, route_name=name)

def add_redirect(config, source, target, **kw):
    route_name = 'redirects.' + source + str(kw)
    config.add_route(route_name, source, **kw)
    config.add_view(redirect_to(target), route_name=route_name)

def includeme(config):
    config.add_directive('add_page', add_page, action_wrap=False)
    config.add_directive('add_redirect', add_redirect)
=== shop/routes.py
def includeme(config):
    domain = config.get_settings().get('domain')
    config.add_page('help', '/help/', 'help.html', route_kw={'domain': domain})
    config.add_redirect('/p/{name}', '/products/{name}', domain=domain)
`,
    ['ALL /help', 'ALL /p/:name'],
  ],
  [
    'Pyramid, with views that have no route',
    `
=== shop/main.py
from pyramid.config import Configurator
from .views import add_views

def main():
    config = Configurator()
    add_views(config)
    return config.make_wsgi_app()
=== shop/views.py
from pyramid.view import view_config

def add_views(config):
    config.add_view(robots, name='robots.txt')
    config.add_view(terms, 'terms')
    config.add_view(fail, context=Exception)

class Pages:
    @view_config(request_method='PUT')
    def edit(self): ...

    @view_config(name='contact', request_method='GET')
    def contact(self): ...

    @view_config(name='edit', context=Order)
    def edit_order(self): ...

    @view_config(**settings)
    def unknown(self): ...
`,
    ['ALL /robots.txt', 'ALL /terms', 'GET /contact', 'PUT /'],
  ],
  [
    'aiohttp, with an own decorator that adds two paths for a class',
    `
=== shop/app.py
from aiohttp import web

class Application(web.Application):
    def __init__(self):
        super(Application, self).__init__()
        globals()[self.__class__.__name__] = lambda: self

def route(url):
    def decorate(handler):
        Application().router.add_route('*', url, handler)
        Application().router.add_route('*', '/shops/{shop}' + url, handler)
        return handler
    return decorate
=== shop/orders.py
from aiohttp import web
from shop import app

class Handler(web.View):
    async def post(self): ...

@app.route('/orders/{id}')
class Order(Handler):
    @pass_parameters
    async def get(self, *, id): ...
`,
    ['GET /orders/:id', 'GET /shops/:shop/orders/:id', 'POST /orders/:id', 'POST /shops/:shop/orders/:id'],
  ],
  [
    'CherryPy, with pages below others',
    `
=== shop/main.py
import cherrypy
from .pages import Shop
cherrypy.tree.mount(Shop(), '/shop', config=config)
=== shop/pages.py
import cherrypy
from .orders import Orders

class Shop:
    orders = Orders()

    @cherrypy.expose
    def index(self): ...

    def find(self): ...
=== shop/orders.py
import cherrypy

class Orders(object):
    @cherrypy.expose
    @cherrypy.tools.allow(methods=['POST'])
    @requires(
        login,
    )
    def place(self): ...
`,
    ['ALL /shop', 'POST /shop/orders/place'],
  ],
  [
    'aiohttp, with an application below another',
    `
=== shop/main.py
from .admin import create_admin
from .users import routes

admin = create_admin(db)
app.add_subapp('/admin/', admin)
api = web.Application()
api.add_routes(routes)
app.add_subapp('/api', api)
=== shop/users.py
routes = web.RouteTableDef()

@routes.get('/users')
async def users(request): ...
=== shop/admin.py
from aiohttp import web

def create_admin(db):
    admin = web.Application()
    admin.router.add_get('/orders', list_orders)
    return admin
`,
    ['GET /admin/orders', 'GET /api/users'],
  ],
  [
    'FastAPI, with classes that create their routers',
    `
=== shop/main.py
from .orders import Orders
from .stock import Stock
from .users import Users

orders = Orders(db)
app.include_router(orders.router, prefix='/v1')
app.include_router(Users(db).router, prefix='/v2')

class Shop:
    def __init__(self, stock: Stock, db: Database):
        self.stock = stock
        app.include_router(self.stock, prefix='/v3')
=== shop/orders.py
class Orders:
    def __init__(self, db):
        self.router = APIRouter(prefix='/orders')
        self.router.add_api_route('/{id}', self.show, methods=['GET'])
=== shop/users.py
class Users:
    def __init__(self, db):
        self.router = ShopRouter(prefix='/users')
        self.add_routes()

    def add_routes(self):
        @self.router.get('/')
        def all(): ...
=== shop/stock.py
class Stock(ShopRouter):
    def add_routes(self):
        @self.router.get('/stock')
        def all(): ...
`,
    ['GET /v1/orders/:id', 'GET /v2/users', 'GET /v3/stock'],
  ],
  [
    'Flask-RESTX, with an API that another function creates',
    `
=== shop/__init__.py
from .orders import orders
from .users import users

def start():
    app, api = create()
    for namespace in [orders]:
        api.add_namespace(namespace)
    api.add_namespace(users, '/people')

def create():
    app = Flask(__name__)
    api = Api(app, url_prefix=':8000', prefix='/v1')
    return app, api
=== shop/orders.py
orders = Namespace('orders')

@orders.route('/')
class Orders(Resource):
    def get(self): ...
=== shop/users.py
users = Namespace('users')

@users.route('/')
class Users(Resource):
    def get(self): ...
`,
    ['GET /v1/orders', 'GET /v1/people'],
  ],
  [
    'Django, with views of libraries, and objects that are no routers',
    `
=== shop/urls.py
from django.core.files.storage import default_storage
from redis_cache import RequestCache
from rest_framework.authtoken.views import ObtainAuthToken, obtain_auth_token
from rest_framework_simplejwt.views import TokenRefreshView
from shop.workers import Worker

class Login(ObtainAuthToken):
    serializer_class = LoginSerializer

schema_view = get_schema_view(openapi.Info(title='Shop'))
urlpatterns = [
    path('token/', obtain_auth_token),
    path('login/', Login.as_view()),
    path('refresh/', TokenRefreshView.as_view()),
    path('docs/', schema_view.with_ui('swagger')),
]
default_storage.path('orders', Login)
watchdog.register('orders', Worker())
cache = RequestCache(redis)
@cache.delete('user-{user_id}')
def unlock(user_id): ...
=== shop/workers.py
class Worker(Process): ...
`,
    ['GET /docs', 'POST /login', 'POST /refresh', 'POST /token'],
  ],
  [
    'Flask-REST-JSONAPI, with an API that belongs to a blueprint',
    `
=== shop/app.py
from flask_rest_jsonapi import Api, ResourceDetail, ResourceList
app = Flask(__name__)
v1 = Blueprint('v1', __name__, url_prefix='/v1')
api = Api(app, v1)
class OrderList(ResourceList):
    methods = ['GET']
class OrderDetail(ResourceDetail):
    schema = OrderSchema
api.route(OrderList, 'order_list', '/orders', '/users/<int:user_id>/orders')
api.route(OrderDetail, 'order_detail', '/orders/<int:id>')
app.register_blueprint(v1)
`,
    [
      'DELETE /v1/orders/:id',
      'GET /v1/orders',
      'GET /v1/orders/:id',
      'GET /v1/users/:user_id/orders',
      'PATCH /v1/orders/:id',
    ],
  ],
  [
    'Django, with routers that have their own paths',
    `
=== shop/urls.py
from rest_framework.decorators import action as page
from rest_framework.routers import DefaultRouter, DynamicRoute, Route
from rest_framework.viewsets import GenericViewSet

class SingleRouter(DefaultRouter):
    routes = [
        Route(url=r'^{prefix}/$', mapping={'get': 'retrieve', 'put': 'update'}, name='{basename}', initkwargs={}),
        DynamicRoute(url=r'^{prefix}/{url_path}{trailing_slash}$', name='{basename}-{url_name}', detail=True, initkwargs={}),
    ]

class PageRouter(DefaultRouter):
    routes = [
        Route(r'^{prefix}/add/$', {'get': 'create', 'post': 'create'}, '{basename}_add', False, {}),
        Route(r'^{prefix}/rename/$', {'post': 'rename_all', 'delete': 'unknown'}, '{basename}_rename', False, {}),
        Route(r'^{prefix}/{lookup}/edit/$', {'post': 'update'}, '{basename}_edit', True, {}),
    ]

class ProfileViewSet(RetrieveModelMixin, UpdateModelMixin, GenericViewSet):
    @page(detail=True, methods=['post'])
    def reset(self, request): ...

class OrderViewSet(ModelViewSet):
    def rename_all(self, request): ...
    @page(detail=True)
    def notes(self, request): ...

router = SingleRouter()
router.register('profile', ProfileViewSet)
pages = PageRouter()
pages.register('orders', OrderViewSet)
urlpatterns = router.urls + pages.urls
`,
    [
      'GET /orders/add',
      'GET /profile',
      'POST /orders/:pk/edit',
      'POST /orders/add',
      'POST /orders/rename',
      'POST /profile/reset',
      'PUT /profile',
    ],
  ],
  [
    'Flask, with constructors of blueprints that call each other',
    `
=== shop/app.py
class Module(Blueprint):
    def __init__(self, name, **options):
        options.setdefault('url_prefix', '/' + name)
        super().__init__(name, __name__, **options)

class Orders(Module):
    def __init__(self):
        super().__init__('orders')

orders = Orders()
@orders.route('/open')
def list_open(): ...

items = Blueprint('items', __name__, url_prefix=orders.url_prefix + '/items')
@items.route('/all')
def list_items(): ...
`,
    ['GET /orders/items/all', 'GET /orders/open'],
  ],
  [
    'Django, with own pages in its administration',
    `
=== shop/urls.py
from django.contrib import admin
urlpatterns = [path('admin/', admin.site.urls)]
=== shop/orders/models.py
class Order(models.Model): ...
=== shop/orders/admin.py
from django.contrib import admin
from .models import Order

@admin.register(Order)
class OrderAdmin(admin.ModelAdmin):
    def get_urls(self):
        urls = super().get_urls()
        return [path('<int:id>/cancel/', self.admin_site.admin_view(self.cancel))] + urls

    def cancel(self, request, id): ...
=== shop/orders/admin/__init__.py
from django.contrib import admin
from django.contrib.auth.models import User
from .users import UserAdmin

admin.site.register(User, UserAdmin)
=== shop/orders/admin/users.py
class UserAdmin(ModelAdmin):
    def get_urls(self):
        return [path('import/', self.import_all), *super().get_urls()]

    @require_POST
    def import_all(self, request): ...
`,
    ['ALL /admin', 'ALL /admin/orders/order/:id/cancel', 'POST /admin/auth/user/import'],
  ],
  [
    'Django, with classes that have several paths, but not every method for each',
    `
=== shop/urls.py
from django.contrib.auth import views as auth_views
from django.urls import path
from django.views.generic import TemplateView
from shop.views import ItemView, OrderList, OrderView

urlpatterns = [
    path('about/', TemplateView.as_view(template_name='about.html')),
    path('terms/', cached(age=60)(TemplateView.as_view(template_name='terms.html'))),
    path('login/', auth_views.LoginView.as_view(template_name='login.html')),
    path('all/', OrderList.as_view()),
    path('<slug:shop>/orders/', OrderView.as_view()),
    path('<slug:shop>/orders/<int:pk>/', OrderView.as_view()),
    path('items/', ItemView.as_view(http_method_names=['post'])),
]
=== shop/views.py
class OrderList(ListView):
    def post(self, request):
        return self.get(request)

class OrderView(APIView):
    def get(self, request, shop, pk=None):
        return Response()

    def post(self, request, shop):
        return Response()

    def delete(self, request, shop: str, pk):
        return Response()

    @with_data
    def put(self, request, data):
        return Response()

class ItemView(APIView):
    def post(self, request):
        return Response()

    def patch(self, request):
        return Response()
`,
    [
      'DELETE /:shop/orders/:pk',
      'GET /:shop/orders',
      'GET /:shop/orders/:pk',
      'GET /about',
      'GET /all',
      'GET /terms',
      'GET/POST /login',
      'POST /:shop/orders',
      'POST /all',
      'POST /items',
      'PUT /:shop/orders',
      'PUT /:shop/orders/:pk',
    ],
  ],
  [
    'Django, with tables in packages and tuples, below a path that is only an example',
    `
=== shop/settings.py
# BASE_PATH = 'shop/'
=== shop/urls.py
import shop.stock.urls

patterns = [path('api/', include('shop.api')), path('stock/', include(shop.stock.urls))]
urlpatterns = [path(settings.BASE_PATH, include(patterns))]
=== shop/stock/urls.py
item_urls = ([path('items', views.items)], 'items')
urlpatterns = [path('all/', include(item_urls))]
=== shop/api/__init__.py
from .urls import urlpatterns
=== shop/api/urls.py
from .tables.orders import urls as order_urls
urlpatterns = [path('orders/', include(order_urls))]
=== shop/api/tables/orders.py
urls = [path('open', views.orders)]
`,
    ['ALL /api/orders/open', 'ALL /stock/all/items'],
  ],
  [
    'Django, with applications in a folder of their own, and long lines',
    `
=== shop/urls.py
urlpatterns = [path('orders/', include('orders.urls'))]
=== apps/orders/urls.py
from . import views
urlpatterns = [re_path(r'^(?P<pk>[0-9]+)/' r'pay/$', views.pay)]
=== apps/orders/views.py
@api_view(['POST'])
@permission_classes(
    (IsAuthenticated, IsOwner)
)
def pay(request, pk):
    pass
`,
    ['POST /orders/:pk/pay'],
  ],
  [
    'Django, with a table that mounts its own module',
    `
=== shop/urls.py
from orders.urls import api_urls
urlpatterns = [path('help', views.help)] + api_urls
=== orders/urls.py
api_urls = [path('api/', include('orders.urls'))]
urlpatterns = [path('orders', views.orders)]
`,
    ['ALL /api/orders', 'ALL /help'],
  ],
  [
    'Django, with tables that a loop mounts, and functions that return them',
    `
=== shop/urls.py
tables = [{'path': r'^api/', 'urls': 'shop.orders.urls'}]
apps = [{'path': 'map/', 'app': 'shop.map', 'include': {'module': '{app}.urls', 'namespace': 'map'}}]
urlpatterns = []
for table in tables:
    urlpatterns.append(re_path(table['path'], include(table['urls'])))
for app in apps:
    module = app['include'].pop('module')
    module = module.format(**app)
    urlpatterns.append(path(app['path'], include(module, **app['include'])))
=== shop/orders/urls.py
from . import views
def order_urls(views):
    """Returns the table."""
    if settings.ORDERS:
        return [path(('orders/'), views.order_list), path('orders/open/', views.open_orders)]
    return []
urlpatterns = order_urls(views)
=== shop/orders/views.py
class OrderList(ListCreateAPIView):
    pass
order_list = OrderList.as_view()
def open_orders(request):
    pass
=== shop/map/urls.py
from . import views
from .tables import map_urls
urlpatterns = map_urls(views)
=== shop/map/tables.py
def map_urls(views):
    return [path('places/', views.places)]
=== shop/admin.py
class OrderAdmin(ModelAdmin):
    def get_urls(self):
        return [path('pay/', self.pay)] + super().get_urls()
`,
    ['ALL /api/orders/open', 'ALL /map/places', 'GET /api/orders', 'POST /api/orders'],
  ],
  [
    'Django, with prefixes from the settings of one of several programs, and with a default',
    `
=== shop/urls.py
from django.conf import settings
from catalog.models import Base
class Order(Base): ...
API = settings.API_PREFIX.strip('/')
FILES = getattr(settings, 'FILES_ROOT', 'files/')
PAGES = getattr(settings, 'PAGES_ROOT', '')
urlpatterns = [
    re_path('^{PAGES}help$'.format(PAGES=PAGES), views.help),
    re_path(rf'^{Order.handle.tag}/open$', views.open_orders),
    path(f'{API}/orders', views.orders),
    path(FILES, include([path('images', views.images)])),
]
=== shop/settings.py
API_PREFIX = '/api/shop/'
PAGES_ROOT = 'pages/'
=== docker/settings.py
API_PREFIX = '/api'
`,
    ['ALL /:tag/open', 'ALL /api/shop/orders', 'ALL /files/images', 'ALL /pages/help'],
  ],
  [
    'Connexion, with functions that a specification names',
    `
=== shop/openapi.json
{
  "servers": [{ "url": "https://example.com/v2" }],
  "paths": {
    "/orders": {
      "post": {
        "operationId": "shop.orders.place",
        "tags": ["orders"]
      }
    }
  }
}
=== shop/orders.py
def place(body): ...
`,
    ['POST /v2/orders'],
  ],
  [
    'Django, with the tables of all applications that may be installed',
    `
=== shop/urls.py
from importlib import import_module
from django.conf import settings
from django.urls import include, path

urlpatterns = []
for app in settings.INSTALLED_APPS:
    if app.startswith('shop.'):
        urlpatterns.append(path('api/', include(import_module(app + '.urls').api_patterns)))
=== shop/settings.py
INSTALLED_APPS = ['django.contrib.auth', 'shop.orders']
=== shop/orders/urls.py
api_patterns = [path('orders/', views.orders)]
=== shop/offers/urls.py
api_patterns = [path('offers/', views.offers)]
`,
    ['ALL /api/offers', 'ALL /api/orders'],
  ],
  [
    'Django, with all views of a module, and paths from a function with a comprehension',
    `
=== shop/__init__.py
from .help import help
=== shop/help.py
def help(request): ...
=== shop/urls.py
from shop import help
from shop.views import *
def item_urls(prefix):
    return [re_path(rf'^{prefix}/{kind}/$', view) for kind, view in [('new', new_items), ('sold', sold_items)]]
urlpatterns = [
    path('orders/', OrderList.as_view()),
    path('shop/', include([*item_urls('items')])),
    path('help/', help),
]
=== shop/views.py
class OrderList(APIView):
    def post(self, request): ...
`,
    ['ALL /help', 'ALL /shop/items/new', 'ALL /shop/items/sold', 'POST /orders'],
  ],
  [
    'Django, with views that a decorator registers for a model',
    `
=== shop/urls.py
urlpatterns = [path('shop/', include('orders.urls'))]
=== shop/registry.py
from collections import defaultdict

class Registry(dict):
    pass

registry = Registry({'views': defaultdict(dict)})

def register_model_view(model, name='', path=None, detail=True):
    def add(view):
        app, model_name = model._meta.app_label, model._meta.model_name
        if model_name not in registry['views'][app]:
            registry['views'][app][model_name] = []
        registry['views'][app][model_name].append({
            'view': view, 'path': path if path is not None else name, 'detail': detail,
        })
        return view
    return add

def get_model_urls(app_label, model_name, detail=True):
    paths = []
    for row in [row for row in registry['views'][app_label][model_name] if row['detail'] == detail]:
        paths.append(path(f"{row['path']}/" if row['path'] else '', row['view'].as_view()))
    return paths
=== orders/models.py
class Order(Model):
    pass
=== orders/urls.py
from shop.registry import get_model_urls
from . import views
urlpatterns = [
    path('orders/', include(get_model_urls('orders', 'order', detail=False))),
    path('orders/<int:pk>/', include(get_model_urls(app_label='orders', model_name='order'))),
]
=== orders/views.py
from shop.registry import register_model_view
from .models import Order

@register_model_view(Order, 'list', path='', detail=False)
class OrderList(View):
    def get(self, request): ...

@register_model_view(model=Order, name='pay')
class OrderPayment(View):
    def post(self, request, pk): ...
`,
    ['GET /shop/orders', 'POST /shop/orders/:pk/pay'],
  ],
  [
    'Django, with classes that a decorator keeps in a dictionary with tuples as keys',
    `
=== shop/api_urls.py
from shop.registry import Kind, views

def path_of(app, kind, view, suffix=None):
    prefix = 'public' if kind == Kind.PUBLIC else None
    return path('/'.join(filter(None, [prefix, app.name, suffix])), view.as_view())

urlpatterns = [path_of(app, kind, view, suffix=suffix) for (app, kind, suffix), view in views.items()]
=== shop/registry.py
from enum import Enum, auto

views = {}

class Kind(Enum):
    INTERNAL = auto()
    PUBLIC = auto()

def register_view(suffix=None, is_public=False):
    def add(view):
        keep(view, suffix, Kind.PUBLIC if is_public else Kind.INTERNAL)
        return view
    return add

def keep(view, suffix, kind):
    views[(view.app, kind, suffix)] = view
=== shop/views.py
from shop.registry import register_view

class Orders:
    name = 'orders'

@register_view()
class OrderList(View):
    app = Orders
    def get(self, request): ...

@register_view('export', is_public=True)
class OrderExport(View):
    app = Orders
    def post(self, request): ...
`,
    ['GET /orders', 'POST /public/orders/export'],
  ],
  [
    'Flask, Tornado and aiohttp, with all subclasses of a view, a constructor called by its class, and an own router',
    `
=== shop/app.py
from flask import Flask
from shop.views import BaseView
app = Flask(__name__)
for view in BaseView.__subclasses__():
    app.add_url_rule(view.path(), view_func=view.as_view(view.endpoint))
=== shop/views.py
class BaseView(MethodView):
    rule = '/'
    parent = None
    @classmethod
    def path(cls):
        base = ''
        if cls.parent:
            base = '/' + cls.parent.name
        return base + cls.rule
=== shop/orders.py
from shop.views import BaseView
class Orders(BaseView):
    rule = '/orders/<id>'
    def get(self, id): ...
=== shop/server.py
import tornado.web
class Server(tornado.web.Application):
    def __init__(self):
        handlers = [(r'/users', Users)]
        tornado.web.Application.__init__(self, handlers, debug=True)
class Users(tornado.web.RequestHandler):
    def get(self): ...
=== shop/rest.py
import re
from aiohttp import web
class App:
    def __init__(self):
        self.app = web.Application()
    def route(self, path, *, callback, method):
        async def respond(request):
            return await callback(request)
        path = re.sub(r'<(\\w+)>', r'{\\1}', path)
        self.app.router.add_route(method, path, respond)
        self.app.router.add_route('OPTIONS', path, respond)
class Rest(App):
    def __init__(self):
        super().__init__()
        self.route('/topics/<name>', callback=self.topic, method='GET')
    async def topic(self, request): ...
`,
    ['GET /orders/:id', 'GET /topics/:name', 'GET /users', 'OPTIONS /topics/:name'],
  ],
  [
    'Django, with a router that adds the views which other modules register, and translated paths',
    `
=== shop/api.py
from rest_framework.routers import DefaultRouter
from shop.views import Orders

all_views = []

def register_view(view, name):
    all_views.append({'view': view, 'name': name})

class Router(DefaultRouter):
    def __init__(self):
        super().__init__()
        import users.api
        for each in all_views:
            self.register(each['name'], each['view'])

register_view(Orders, __name__.split('.')[-2])
=== users/api.py
from shop.api import register_view
class Users(ListModelMixin, GenericViewSet): ...
register_view(Users, 'users')
=== shop/urls.py
from django.utils.translation import gettext_lazy as _, pgettext_lazy
from shop.api import Router
urlpatterns = [
    path('v1/', include(Router().urls)),
    path(_('login/'), login),
    path(pgettext_lazy('address', 'logout/'), logout),
]
=== shop/views.py
class Orders(ReadOnlyModelViewSet): ...
`,
    ['ALL /login', 'ALL /logout', 'GET /v1/shop', 'GET /v1/shop/:pk', 'GET /v1/users'],
  ],
  [
    'Django and FastAPI, with modules that are loaded by their name, and versions of routes',
    `
=== shop/apps.py
from django.apps import AppConfig

class ShopConfig(AppConfig):
    def ready(self):
        self.module.autodiscover()
=== shop/__init__.py
from django.utils.module_loading import autodiscover_modules

def autodiscover():
    autodiscover_modules('endpoints')
=== shop/site.py
class Site:
    def __init__(self):
        self.registry = {}
    def register(self, model, view):
        self.registry[model] = view
    @property
    def urls(self):
        router = DefaultRouter()
        for model, view in self.registry.items():
            router.register(model._meta.model_name, view)
        return router.urls

site = Site()
=== shop/urls.py
from shop.site import site
urlpatterns = [path('api/', include(site.urls))]
=== orders/endpoints.py
from shop.site import site
from orders.models import Order
class Rows(ReadOnlyModelViewSet): ...
site.register(Order, type('Orders', (Rows,), {'model': Order}))
=== orders/models.py
class Order(Model): ...
=== users/main.py
from fastapi import FastAPI
from fastapi_versioning import VersionedFastAPI, version
app = FastAPI()
@app.get('/users')
def users(): ...
@app.get('/users/{major}')
@version(2)
def user(major): ...
app = VersionedFastAPI(app, prefix_format='/v{major}')
`,
    ['GET /api/order', 'GET /api/order/:pk', 'GET /v1/users', 'GET /v2/users/:major'],
  ],
  [
    'Django, with routers that nothing includes, because they add their views to a shared one',
    `
=== shop/routers.py
from rest_framework.routers import DefaultRouter, SimpleRouter

class SharedRouter(SimpleRouter):
    shared = DefaultRouter()

    def register(self, *args, **kwargs):
        self.shared.register(*args, **kwargs)
        super().register(*args, **kwargs)
=== shop/orders.py
from .routers import SharedRouter

class Orders(ListModelMixin, GenericViewSet): ...

router = SharedRouter()
router.register('orders', Orders)
=== shop/urls.py
from .routers import SharedRouter
urlpatterns = [path('api/', include(SharedRouter.shared.urls))]
`,
    ['GET /api/orders'],
  ],
  [
    'Django, with nested routers, and functions that get a router',
    `
=== shop/urls.py
from django.urls import include, path
from rest_framework_nested import routers
from orders.urls import add_order_routes
from shop.views import ShopViewSet

api = routers.DefaultRouter()
api.register('shops', ShopViewSet)
api.register('bills', BillViewSet, [routers.Nested('lines', LineViewSet)])
api.register('users', UserViewSet) \\
    .register('carts', CartViewSet, parents_query_lookups=['user'])
items = routers.NestedSimpleRouter(api, r'shops', lookup='shop')
items.register('items', ItemViewSet)
add_order_routes(api)

urlpatterns = [
    path('{}api/'.format(settings.PREFIX), include(api.urls)),
    path('api/', include(items.urls)),
]
=== shop/views.py
class ShopViewSet(DocumentViewSet):
    lookup_field = 'slug'

    def delete(self, request, **kwargs): ...
=== orders/urls.py
def add_order_routes(router):
    router.register('orders', OrderViewSet)
`,
    [
      'ALL /api/bills',
      'ALL /api/bills/:bill_pk/lines',
      'ALL /api/orders',
      'ALL /api/shops/:shop_slug/items',
      'ALL /api/users',
      'ALL /api/users/:parent_lookup_user/carts',
      'DELETE /api/shops',
      'DELETE /api/shops/:slug',
      'GET /api/shops',
      'GET /api/shops/:slug',
    ],
  ],
  [
    'Flask-RESTful, with a function that imports all modules of a folder and registers their classes',
    `
=== shop/app.py
import os, sys
from inspect import getmembers, isclass
from flask_restful import Api, Resource

def add_views(folder, api):
    for root, _, files in os.walk(folder):
        for file in files:
            if root not in sys.path:
                sys.path.insert(1, root)
            module = __import__(os.path.splitext(file)[0])
            names = [name for name, each in getmembers(module) if isclass(each) and issubclass(each, Resource)]
            for name in names:
                view = getattr(module, name)
                if not hasattr(view, 'paths'):
                    view.paths = ('/start',)
                if isinstance(view.paths, str):
                    view.paths = (view.paths,)
                api.add_resource(view, *view.paths)

add_views(os.path.join(os.path.dirname(__file__), 'views'), Api(prefix='/api'))
=== shop/models.py
class Order: ...
=== shop/views/home.py
import flask_restful
class Home(flask_restful.Resource):
    def get(self): ...
=== shop/views/sales/orders.py
import flask_restful
from shop.models import Order
class Orders(flask_restful.Resource):
    paths = ('/orders', '/orders/all')
    def get(self): ...
class NewOrder(flask_restful.Resource):
    paths = '/orders'
    def post(self): ...
`,
    ['GET /api/orders', 'GET /api/orders/all', 'GET /api/start', 'POST /api/orders'],
  ],
  [
    'Flask-Admin, with pages that are named after an argument, their class or their model',
    `
=== shop/app.py
from flask_admin import Admin
from shop.pages import Home, ModelPages, Stock
from shop.models import Order

def add_admin(app):
    admin = Admin(app, index_view=Home(name='Start'))
    admin.add_view(Stock(name='Stock left'))
    admin.add_view(Stock(endpoint='old_stock'))
    admin.add_view(ModelPages(Order, db.session))
=== shop/models.py
class Order(db.Model): ...
=== shop/pages.py
from flask_admin import AdminIndexView, BaseView, expose
from flask_admin.contrib.sqla import ModelView

class Home(AdminIndexView):
    @expose('/')
    def index(self): ...

class Stock(BaseView):
    @expose('/<item>/add', methods=['POST'])
    def add(self, item): ...

class ModelPages(ModelView):
    @expose('/print')
    def print_all(self): ...
`,
    ['GET /admin', 'GET /admin/order/print', 'POST /admin/old_stock/:item/add', 'POST /admin/stock/:item/add'],
  ],
  [
    'Django, with prefixes from the settings, alternatives in a pattern, and a view named after the one that it extends',
    `
=== shop/settings.py
SITE = os.getenv("SITE", "http://localhost/shop/")
EMBEDDED = ("embed",)
BRANDS = ("acme",)
=== shop/urls.py
from urllib.parse import urlparse
from django.conf import settings
from shop import views
start = urlparse(settings.SITE).path.lstrip("/")
pages = [
    path("about/", views.About.as_view()),
    re_path(r"^login$|^sign-in/$", views.LoginView.as_view()),
]
urlpatterns = [path(start, include(pages))]
for prefix in settings.EMBEDDED + settings.BRANDS:
    urlpatterns += [re_path(r"^%s/" % prefix, views.show)]
=== shop/views.py
from django.contrib.auth.views import LoginView
from shared import PageWithForm
class About(PageWithForm):
    title = "About us"
class LoginView(LoginView):
    title = "Login"
def show(request): ...
`,
    ['ALL /acme', 'ALL /embed', 'ALL /shop/about', 'GET/POST /shop/login', 'GET/POST /shop/sign-in'],
  ],
  [
    'Flask, with a prefix in an enumeration, next to the same API in Django',
    `
=== shop/flask_app.py
class Prefix(str, Enum):
    V1 = "/v1"
api = Blueprint("api", __name__, url_prefix=f"{Prefix.V1.value}/shop")
@api.post("/carts/<id>")
@api.post("/items/<id>")
@api.post("/orders/<id>")
@api.post("/stock/<id>")
@api.post("/users/<id>")
def change(id): ...
=== shop/urls.py
urlpatterns = [
    path("v1/shop/carts/<id>", carts),
    path("v1/shop/items/<id>", items),
    path("v1/shop/orders/<id>", orders),
    path("v1/shop/stock/<id>", stock),
    path("v1/shop/users/<id>", users),
    path("v1/shop/visits/<id>", visits),
]
`,
    [
      'ALL /v1/shop/visits/:id',
      'POST /v1/shop/carts/:id',
      'POST /v1/shop/items/:id',
      'POST /v1/shop/orders/:id',
      'POST /v1/shop/stock/:id',
      'POST /v1/shop/users/:id',
    ],
  ],
  [
    'Azure Functions, Cornice, Esmerald, Flask-OpenAPI3, and Sanic with versions',
    `
=== azure/function_app.py
import azure.functions as func
app = func.FunctionApp(http_auth_level=func.AuthLevel.ANONYMOUS)
stock = func.Blueprint()
@app.route(route="orders/{id}", methods=["GET", func.HttpMethod.DELETE])
def order(req): ...
@stock.route("stock")
def left(req): ...
app.register_functions(stock)
=== cornice_app/views.py
from cornice import Service
from cornice.resource import resource
orders = Service(name="orders", path="/carts/{id}")
@orders.post(validators=(check,))
def place(request): ...
@resource(collection_path="/buyers", path="/buyers/{id}")
class Buyer:
    def collection_get(self): ...
    def put(self): ...
=== esmerald_app/main.py
from esmerald import APIView, Esmerald, Gateway, Include, get, post
@post()
async def create(data: dict) -> None: ...
class Users(APIView):
    path = "/users"
    @get("/all")
    async def all(self) -> list: ...
app = Esmerald(routes=[Gateway("/create", handler=create), Include("/shop", routes=[Gateway(handler=Users)])])
=== flask_app/main.py
from flask_openapi3 import APIView, OpenAPI
app = OpenAPI(__name__)
books = APIView(url_prefix="/library")
@books.route("/books/<id>")
class Book:
    def get(self, path): ...
app.register_api_view(books)
=== sanic_app/main.py
from sanic import Blueprint, Sanic
tags = Blueprint("tags", url_prefix="/tags", version=2)
@tags.get("/")
async def list_tags(request): ...
app = Sanic("shop")
app.blueprint(tags)
`,
    [
      'ALL /api/stock',
      'DELETE /api/orders/:id',
      'GET /api/orders/:id',
      'GET /buyers',
      'GET /library/books/:id',
      'GET /shop/users/all',
      'GET /v2/tags',
      'POST /carts/:id',
      'POST /create',
      'PUT /buyers/:id',
    ],
  ],
  [
    'Frappe, with functions that are named after their modules, and a decorator around its own',
    `
=== apps/shop/shop/__init__.py
=== apps/shop/shop/api/orders.py
import frappe
from shop.access import whitelist_partner

@frappe.whitelist()
def find(): ...

@frappe.whitelist(allow_guest=True, methods=["POST"])
@checked("Order")
def place(): ...

@whitelist_partner
def pay(): ...

class Order(Document):
    @frappe.whitelist()
    def cancel(self): ...
=== apps/shop/shop/access.py
import frappe

def whitelist_partner(func):
    def whitelisted(fn):
        return frappe.whitelist(methods=["PUT"])(fn)
    def wrapper(*args):
        return func(*args)
    return whitelisted(wrapper)
`,
    [
      'ALL /api/method/shop.api.orders.find',
      'POST /api/method/shop.api.orders.place',
      'PUT /api/method/shop.api.orders.pay',
    ],
  ],
  [
    'Connexion, with a path for a specification that replaces its own',
    `
=== shop/app.py
import connexion
app = connexion.FlaskApp(__name__, specification_dir="openapi/")
app.add_api("shop.yaml", base_path="/v2")
app.add_api("users.yaml")
=== shop/openapi/shop.yaml
openapi: "3.0.0"
servers:
  - url: /v1
paths:
  /orders:
    get:
      operationId: shop.orders.list
=== shop/openapi/users.yaml
openapi: "3.0.0"
servers:
  - url: /v1
paths:
  /users/{id}:
    get:
      operationId: shop.orders.user
=== shop/orders.py
def list(): ...
def user(id): ...
`,
    ['GET /v1/users/:id', 'GET /v2/orders'],
  ],
])('%s', (_, files, routes) => expect(routesOf(files)).toEqual(routes))

// Programs find their modules in several ways, and the result must not depend on which one they
// use. Here, the path `/orders` only exists as the name of a file, so the route can't be found
// without running the loop over the folder and cutting the ending from `orders.py`.
test('runs code that loads the modules of a folder', () => {
  // Puts the code of a loader at the end of the main module, where `app` and `routes` are already
  // defined. The code is inserted at the start of a line, so the loaders below must have the
  // indentation of top-level Python code. The file `_old.py` is empty and has no router, so it
  // must neither add a route nor stop the loop. It needs the line break after its heading, or
  // `found` wouldn't see it as a file.
  const program = (load: string) => `
=== shop/main.py
import importlib, os, pkgutil
from pathlib import Path
from fastapi import FastAPI
from shop import routes
app = FastAPI()
${load}
=== shop/routes/__init__.py
=== shop/routes/orders.py
from fastapi import APIRouter
router = APIRouter()
@router.get('/all')
def list_orders(): ...
=== shop/routes/_old.py
`
  // The four loaders list the folder with `pkgutil.iter_modules`, `os.listdir`, `glob` and
  // `Path.iterdir`. The first gets bare names of modules, the others files, whose ending goes
  // through `file[:-3]` or `stem`. The second also takes a detour through `..` and imports
  // relative to `__package__`, so paths must be simplified and relative names resolved. In the
  // third, the pattern `[!_]*.py` skips `_old.py`. The fourth calls methods on the class, as in
  // `Path.iterdir(FOLDER)`, and collects the names in a set.
  const loaders = [
    `for _, name, _ in pkgutil.iter_modules(routes.__path__):
    app.include_router(importlib.import_module(f'shop.routes.{name}').router, prefix=f'/{name}')`,
    `for file in os.listdir(os.path.join(os.path.dirname(__file__), '..', 'shop', 'routes')):
    if file.endswith('.py') and not file.startswith('_'):
        module = importlib.import_module('.routes.' + file[:-3], package=__package__)
        app.include_router(module.router, prefix='/' + file[:-3])`,
    `for file in Path(__file__).parent.glob('routes/[!_]*.py'):
    app.include_router(importlib.import_module(f'shop.routes.{file.stem}').router, prefix=f'/{file.stem}')`,
    `FOLDER = Path(__file__).parent.absolute() / 'routes'
NAMES = {file.stem for file in Path.iterdir(FOLDER) if Path.is_file(FOLDER / file) and not file.name.startswith('_')}
for name in NAMES:
    app.include_router(importlib.import_module(f'shop.routes.{name}').router, prefix=f'/{name}')`,
  ]
  // The prefix `/orders` comes from the file and `/all` from its decorator. The comparison is
  // exact, so a loader that finds nothing fails, and so does one that adds a route for `_old.py`
  // or `__init__.py`.
  for (const load of loaders) expect(routesOf(program(load))).toEqual(['GET /orders/all'])
})

// The parts of a class tell which lines matter for one of its routes, so that a change to one
// method doesn't concern the routes of the others. The class here gets its routes from three
// sources: its own method `destroy`, a mixin in another file, and `ListModelMixin` of the library,
// which has no code in the program.
test('finds the lines that affect each route of a class, also in other files', () => {
  const routes = found(`
=== shop/urls.py
from rest_framework.routers import DefaultRouter
from shop.views import OrderViewSet
router = DefaultRouter()
router.register('orders', OrderViewSet)
=== shop/base.py
class NotesMixin:
    @action(detail=True, url_path=r'notes/(?P<note>\\d+)')
    def notes(self, request, pk=None, note=None):
        return Response()

    @notes.mapping.delete
    def delete_note(self, request, pk=None, note=None):
        return Response()
=== shop/views.py
from rest_framework import mixins, viewsets
from .base import NotesMixin

class OrderViewSet(NotesMixin, mixins.ListModelMixin, viewsets.GenericViewSet):
    queryset = Order.objects.all()

    def get_queryset(self):
        return Order.objects.filter(user=self.request.user)

    def destroy(self, request, pk=None):
        return Response()
`)
  // Writes a part as `views.py:7-9`. All files of this program are in `shop/`, so the same number
  // of characters is cut from each path. Routes that don't belong to a class have no parts and
  // give an empty list.
  const partsOf = (parts: readonly { file: string; start: number; end: number }[] = []) =>
    parts.map(({ file, start, end }) => `${file.slice('shop/'.length)}:${start}-${end}`)
  expect(routes.map(({ root, field, ofClass }) => [`${root} ${field}`, ...partsOf(ofClass?.parts)])).toEqual([
    ['GET /orders', 'views.py:7-9', 'views.py:5-6', 'base.py:1-2'],
    ['DELETE /orders/:pk', 'views.py:10-12', 'views.py:5-6', 'base.py:1-2'],
    ['GET /orders/:pk/notes/:note', 'base.py:2-5', 'base.py:1-2'],
    ['DELETE /orders/:pk/notes/:note', 'base.py:6-9', 'base.py:1-2'],
  ])
})

// With `import *`, a name that a module doesn't have is looked up in the modules that it imports
// from. Here, these point back to each other, so a search that doesn't remember where it has been
// would never end.
test('reads modules that import all names of each other', () => {
  // The package imports `views`, `views` imports the package and `util`, and `util` imports both
  // again. `app` is defined before the package imports `views`, as Python needs it, so the
  // decorator can find it through the circle. The names `checked` and `missing` are defined
  // nowhere, so the search for them has to visit the whole circle and still stop.
  const program = `
=== shop/__init__.py
from flask import Flask
app = Flask(__name__)
from .views import *
=== shop/views.py
from . import *
from .util import *

@app.get("/orders")
@checked
def orders():
    return missing()
=== shop/util.py
from . import *
from .views import *
`
  // The route must be found although its decorator `checked` is unknown, and it must appear only
  // once in spite of the repeated imports, without any route that the circle makes up.
  expect(routesOf(program)).toEqual(['GET /orders'])
})

// Such code would else take minutes, fill the memory or exceed the stack.
test.each<readonly [string, string]>([
  ...[
    '(',
    '[',
    "f'{",
    'not ',
    'lambda: ',
    'a.',
    'a + ',
    'a % ',
    'a = ',
    'if a:\n  ',
    '@a\n',
    '"""',
    'a\\\n',
    "path('/a', b),\n",
  ].map((piece) => [piece, piece.repeat(300_000 / piece.length)] as const),
  ['a list that is added to itself', `all = [1]\n${'all = all + all\n'.repeat(60)}app.get(all)(show)\n`],
  ['lists of lists', `all = [1]\n${'all = [all, all]\n'.repeat(60)}app.get(all)(show)\n`],
  ['a text that grows', `all = 'aa'\n${"all = all.replace('a', 'aaaa')\n".repeat(60)}app.get(all)(show)\n`],
  [
    'a function that imports all names each time it runs',
    `import shop.app as own\ndef add(app):\n  from shop.app import *\n  ${'own.missing\n  '.repeat(20)}app.get('/carts')(show)\n${'  add(app)\n'.repeat(9)}add(app)\n`,
  ],
  ['functions that call themselves', 'def add(app):\n  add(app)\n  add(app)\n  app.get(add)(show)\nadd(app)\n'],
])('quickly reads hostile code: %s', (_, code) => {
  // The difficult code follows a simple route in the same file, so giving up on the whole file
  // would lose the route. The repeated pieces have about 300,000 characters, which is 300,000 open
  // brackets or 20,000 lines with `path('/a', b)`, and test the depth and speed of reading. The
  // others are short but grow when they run: a list that is added to itself 60 times would have 2
  // to the power of 60 items, and the text that replaces each letter with four grows even faster.
  // These need limits on size and on the number of calls.
  const program = `=== shop/app.py\napp = FastAPI()\n@app.get('/orders')\ndef show(): ...\n${code}`
  // Only the simple route is required, because the difficult code may add routes of its own, such
  // as `/carts` in the function that imports all names. How much of that code is read before a
  // limit stops it is left open, so limits can change without a change here.
  expect(routesOf(program)).toContain('GET /orders')
})
