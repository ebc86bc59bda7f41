import { expect, test } from 'vitest'
import type { EntryDefinition, Pack } from '../../contract.ts'
import { django } from './django.ts'
import { litestar } from './litestar.ts'
import { pythonRouteTables } from './route-tables.ts'
import { pythonRoutes } from './routes.ts'

const routes = (pack: Pack, text: string, path = 'shop/app.py') =>
  pack
    .entries?.(text, path)
    .map(({ root, field, line, handler }) => [line, root, field, handler].filter(Boolean).join(' '))

test.each([
  ['router = APIRouter(prefix="/orders")\n@router.post("/{id}/refund")', ['2 POST /orders/:id/refund']],
  [
    'bp = Blueprint("orders", __name__,\n  url_prefix="/orders")\n\n@bp.route(\n  "/<int:id>", methods=["GET", "POST"])',
    ['4 GET /orders/:id', '4 POST /orders/:id'],
  ],
  ['@app.route("/health")', ['1 GET /health']],
  ['from bottle import post, route\n@route("/x", method="PUT")\n@post("/y")\ndef x():', ['2 PUT /x', '3 POST /y']],
  ['@octoprint.plugin.BlueprintPlugin.route("/x")', ['1 GET /plugin/shop/x']],
  ['app.route("/ping", methods=["POST"])(views.ping)', ['1 POST /ping views.ping']],
  ['BASE = os.getenv("BASE", "/shop")\n@app.get(f"{BASE}/v{int(VERSION)}/x")\nVERSION = 1.0', ['2 GET /shop/v1/x']],
  ['@orders.route("/<id>")\nclass Order(View):\n  pass\n@app.get("/x")\ndef x():', ['4 GET /x']],
  ['@orders.route("/<id>", "/one/<id>")\nclass Order(Resource):', ['1 ALL /:id Order', '1 ALL /one/:id Order']],
  ['@bp.route("/<id>")\nclass Order(MethodView):\n  pass', ['1 ALL /:id Order']],
  ['BASE = "/v1" + PREFIX\n@app.get("{}/orders".format(BASE))', ['2 GET /v1|PREFIX|/orders']],
  [
    'register_view(shop, routes=["/all", "/"], view_func=Orders.as_view("all"))',
    ['1 ALL /all Orders.as_view("all")', '1 ALL / Orders.as_view("all")'],
  ],
  [
    'for base, old in (("/orders", 0), ("/sales", 1)):\n  bp.add_url_rule(base + "/all", "all", show)\nbp.add_url_rule(base, "x", show)',
    ['2 GET /orders/all show', '2 GET /sales/all show'],
  ],
  [
    'for name in ["new", "old"]:\n  bp.add_url_rule("/{}/<id>".format(name), view_func=show)\n  bp.add_url_rule(f"/{name}", view_func=show)',
    ['2 GET /new/:id show', '2 GET /old/:id show', '3 GET /new show', '3 GET /old show'],
  ],
  ['@slack.options("order-menu")\ndef menu():', []],
  ['@router.websocket("/ws")', ['1 WS /ws']],
  ['@protected(router.post, "/orders", [Scope.WRITE])\ndef place():', ['1 POST /orders']],
  ['@app.api_route("/files/{path:path}", methods=["put"])', ['1 PUT /files/:path']],
  ['@app.route("/orders", methods=[\n  "POST",  # deprecated\n  "PATCH",\n])', ['1 POST /orders', '1 PATCH /orders']],
  [
    'api.add_resource(OrderResource, "/orders", "/orders/<id>")',
    ['1 ALL /orders OrderResource', '1 ALL /orders/:id OrderResource'],
  ],
  ['app.add_url_rule("/logo", endpoint="logo", view_func=images.logo)', ['1 GET /logo images.logo']],
  ['@app.route("/orders", methods=METHODS)\nMETHODS = [HTTPMethod.PUT]', ['1 PUT /orders']],
  ['@resource("/orders")\nclass Orders(Base):\n  def get(self):', ['1 ALL /orders Orders']],
  ['@command("/orders")\nclass Orders(Base):\n  def run(self):', []],
  [
    'def add(url, key):\n  app.add_url_rule("%s/<%s>" % (url, key), view_func=show)\nadd("/orders", key="id")',
    ['2 GET /orders/:id show'],
  ],
  ['VERSION = 2\nORDERS = "/v{}/<id>"\nORDER = ORDERS.format(VERSION)\n@app.get(ORDER)', ['4 GET /v2/:id']],
  ['config = Config()\n@app.get(config.URL_PREFIX + "orders")', ['2 GET /|config.URL_PREFIX|orders']],
  ['def make():\n  router = APIRouter(prefix="/x")\n  @router.get("/y")', ['3 GET /x/y']],
  ['def check():\n  pass\n\nrouter = APIRouter(\n  prefix="/x",\n)\n\n@router.get("/y")', ['8 GET /x/y']],
])('%s', (text, found) => {
  expect(routes(pythonRoutes, text)).toEqual(found)
})

test.each<[Pack, string, string[]]>([
  [
    pythonRouteTables,
    `from aiohttp import web
app.add_routes([web.get("/orders", list_orders), web.view("/orders/{id:\\d{3}}", Order)])
app.router.add_route("PUT", "/orders", api.place)
def add(path, kind="all"): app.add_routes([web.get(f"{path}/{kind}/logs", logs)])
add("/orders")
session.get("/orders", timeout=3)`,
    ['2 GET /orders list_orders', '2 ALL /orders/:id Order', '3 PUT /orders api.place', '4 GET /orders/all/logs logs'],
  ],
  [
    pythonRouteTables,
    `from starlette.routing import Mount, Route
routes = [
  Route("/", home, methods=["GET", "HEAD"]),
  Mount("/api", routes=[Route("/orders/{id}", Order), WebSocketRoute("/feed", endpoint=feed)]),
]`,
    ['3 GET / home', '3 HEAD / home', '4 ALL /api/orders/:id Order', '4 WS /api/feed feed'],
  ],
  [
    pythonRouteTables,
    `from tornado.web import Application, url
Application([(r"/orders/(\\d+)", OrderHandler), url(r"^/users/(?P<name>[^/]+)?$", users.UserHandler)], ("/a", 1))
Application([(f"{settings.base}", HomeHandler), (f"{settings.base}login", LoginHandler)])`,
    [
      '2 ALL /orders/* OrderHandler',
      '2 ALL /users/:name users.UserHandler',
      '3 ALL / HomeHandler',
      '3 ALL /|settings.base|login LoginHandler',
    ],
  ],
  [
    pythonRouteTables,
    `server.register_endpoint("/orders", Method.GET | Method.POST, self.orders, auth=True)
server.register_route("/users", handler=list_users, method="GET")
server.register_handler("/events", self.handle)`,
    ['1 GET /orders self.orders', '1 POST /orders self.orders', '2 GET /users list_users'],
  ],
  [
    pythonRouteTables,
    'import falcon\nusers = shop.Users()\napp.add_route("/orders/{id}", Order(db))\napp.add_route("/users", users)',
    ['3 ALL /orders/:id Order', '4 ALL /users shop.Users'],
  ],
  [pythonRouteTables, 'app.add_route(place_order, "/orders", methods=["POST"])', ['1 POST /orders place_order']],
  [
    litestar,
    `from litestar import Controller, get, post
class OrderController(Controller):
    path = "/orders"

    @get(path=["/", "/all"])
    async def list_orders(self): ...

@post("/users/{id:int}")
async def add(id: int): ...`,
    ['5 GET /orders', '5 GET /orders/all', '8 POST /users/:id'],
  ],
])('$id: %s', (pack, text, found) => {
  expect(routes(pack, text)).toEqual(found)
})

test.each([
  [
    'app.include_router(orders.router, prefix="/api")',
    [{ prefix: '/api', name: 'orders', member: 'router', on: 'app' }],
  ],
  ['app.register_blueprint(bp, url_prefix="/admin")', [{ prefix: '/admin', name: 'bp', on: 'app' }]],
  ['api.include_router(orders)\nother(prefix="/x")', [{ prefix: '', name: 'orders', on: 'api' }]],
  [
    'for bp in (orders.bp, users):\n  log("""Adding\n  routes""")\n  app.register_blueprint(bp, url_prefix="/v1")',
    [
      { prefix: '/v1', name: 'orders', member: 'bp', on: 'app' },
      { prefix: '/v1', name: 'users', on: 'app' },
    ],
  ],
  [
    'TABLE = [{"bp": orders, "at": "/v1"}, {"bp": users, "at": "/v2"}]\nfor row in TABLE:\n  app.register_blueprint(row["bp"], url_prefix=row["at"])',
    [
      { prefix: '/v1', name: 'orders', on: 'app' },
      { prefix: '/v2', name: 'users', on: 'app' },
    ],
  ],
  ['api.add_router("/v3/", "shop.api.router")', [{ prefix: '/v3/', module: 'shop.api', member: 'router', on: 'api' }]],
  [
    'app.register_blueprint(bp, url_prefix=app.config["SHOP_URL"])',
    [{ prefix: '|config.SHOP_URL|', name: 'bp', on: 'app' }],
  ],
  ['app.mount("/v2", app=api)', [{ prefix: '/v2', name: 'api', on: 'app' }]],
  [
    'api.include_router(\n  orders,\n  dependencies=[Depends(user)],  # for all\n  prefix=f"{settings.API}/{{shop}}",\n)',
    [{ prefix: '|settings.API|/:shop', name: 'orders', on: 'api' }],
  ],
])('%s mounts', (text, found) => {
  expect(pythonRoutes.mounts?.find(text)).toEqual(found)
})

test('finds the views and the included tables in Django tables', () => {
  const text = `urlpatterns = [
  path('orders/<int:pk>/', views.order_detail),
  re_path(r'^items/(?P<pk>\\d+)/$', views.ItemView.as_view()),
  path('api/', include('shop.urls')),
  path('shop/', include(('shop.urls', 'shop'))),
  *cart_urls,
  path('v1/', v1_urls),
]
router.register(r'users', UserViewSet)`
  expect(routes(django, text, 'shop/urls.py')).toEqual([
    '2 ALL /orders/:pk views.order_detail',
    '3 ALL /items/:pk views.ItemView.as_view',
    '9 ALL /users UserViewSet',
  ])
  expect(django.mounts?.find(text)).toEqual([
    { prefix: 'api/', module: 'shop.urls', on: 'urlpatterns' },
    { prefix: 'shop/', module: 'shop.urls', on: 'urlpatterns' },
    { prefix: 'v1/', name: 'v1_urls', on: 'urlpatterns' },
    { prefix: '', name: 'cart_urls', on: 'urlpatterns' },
  ])
  expect(routes(django, "path('x', views.x)", 'views.py')).toEqual([])
})

test("finds the endpoints of Wagtail's API", () => {
  const text = "api_router = WagtailAPIRouter('api')\napi_router.register_endpoint('pages', PagesAPIViewSet)"
  expect(routes(django, text, 'shop/api.py')).toEqual([
    '2 GET /pages PagesAPIViewSet',
    '2 GET /pages/:pk PagesAPIViewSet',
    '2 GET /pages/find PagesAPIViewSet',
  ])
})

test('finds the tables that Django tables add up, and views in variables', () => {
  const text = `order_list = OrderViewSet.as_view({'get': 'list'})
resources = [path('orders/', order_list)]
api = resources + [path('search/', views.search)] + cart_urls
urlpatterns = [path('api/', include(api)), any_case_path('help', views.help)]
urlpatterns += router.urls + static(MEDIA_URL)
if settings.HELP:
    urlpatterns.extend(help_patterns)`
  expect(django.entries?.(text, 'shop/urls.py')).toMatchObject([
    { field: '/orders', handler: 'OrderViewSet.as_view', view: [['get', 'list']], on: 'resources' },
    { field: '/search', handler: 'views.search', on: 'api' },
    { field: '/help', handler: 'views.help', on: 'urlpatterns' },
  ])
  expect(django.mounts?.find(text)).toEqual([
    { prefix: 'api/', name: 'api', on: 'urlpatterns' },
    { prefix: '', name: 'resources', on: 'api' },
    { prefix: '', name: 'router', on: 'urlpatterns' },
    { prefix: '', name: 'help_patterns', on: 'urlpatterns' },
    { prefix: '', name: 'cart_urls', on: 'api' },
  ])
  expect(django.mounts?.find('total_url = base_url + path')).toEqual([])
})

test('distinguishes a Django table from the one that it replaces', () => {
  const text = `urls = [path('new', views.add)]
urls = [path('orders/', include((urls, 'orders'))), path('help', views.help)]`
  expect(django.entries?.(text, 'shop/urls.py').map(({ field, on }) => [field, on])).toEqual([
    ['/new', 'urls_before'],
    ['/help', 'urls'],
  ])
  expect(django.mounts?.find(text)).toEqual([{ prefix: 'orders/', name: 'urls_before', on: 'urls' }])
})

test('finds the tables that functions return, and sockets', () => {
  const text = `def pages(view):
    return include([path('<int:page>', view.as_view())])
urlpatterns = [path('orders/', pages(Orders)), path('ws', Orders.as_asgi())]`
  expect(routes(django, text, 'shop/urls.py')).toEqual(['2 ALL /:page view.as_view', '3 WS /ws Orders.as_asgi'])
  const sockets = "URLRouter([path('ws/', URLRouter(inner)), path('orders/', Orders.as_asgi())])"
  expect(routes(django, sockets, 'shop/routing.py')).toEqual(['1 WS /orders Orders.as_asgi'])
  expect(django.entries?.(text, 'shop/urls.py')[0]?.on).toBe('pages')
  expect(django.mounts?.find(text)).toEqual([{ prefix: 'orders/', name: 'pages', on: 'urlpatterns' }])
})

test.each([
  ['^(?P<slug>[\\w-]+)[/]?$', '/:slug'],
  ['^orders/(?P<state>(open|paid))\\/?$', '/orders/:state'],
  ['^orders/(?:(?P<page>\\d+)/)?$', '/orders'],
  ['^help/?.*$', '/help/*'],
  ['^(?P<version>(v2))/orders', '/v2/orders'],
  ['^(?!api|static)(?:.*)/?$', '/*'],
])('converts the expression %s in a Django table to %s', (expression, path) => {
  expect(routes(django, `urlpatterns = [re_path(r'${expression}', views.order)]`)).toEqual([
    `1 ALL ${path} views.order`,
  ])
})

test('resolves named expressions in Django tables', () => {
  const text = `from shop.utils import regex
USER = rf"^user/(?P<name>{regex.NAME})"
ORDER = rf"{USER}/order/(?P<pk>\\d+)"
urlpatterns = [re_path(rf"{ORDER}{regex.SLUG}/?$", views.order)]`
  expect(routes(django, text)).toEqual(['4 ALL /user/:name/order/:pk|regex.SLUG| views.order'])
})

test.each([
  [["@api_view(['GET', 'put'])"], ['GET', 'PUT']],
  [['@login_required', '@require_POST'], ['POST']],
  [['@require_safe'], ['GET']],
  [['@api_view()'], ['GET']],
  [['@cached'], []],
])('%j allows %j', (decorators, methods) => {
  expect(django.handlerMethods?.(decorators)).toEqual(methods)
})

const VIEWS = `class OrderViewSet(mixins.ListModelMixin, viewsets.GenericViewSet):
    queryset = Order.objects.all()

    @action(detail=True, methods=['post'])
    def refund(self, request, pk=None):
        return Response()

    def get_queryset(self):
        return Order.objects.filter(user=self.request.user)

    def destroy(self, request, pk=None):
        return Response()


class OrderView(RetrieveAPIView):
    def post(self, request):
        return Response()

class OpenOrderViewSet(OrderViewSet):
    def destroy(self, request, pk=None):
        return None

class OrderDeleteView(DeleteView):
    def delete(self, request, pk=None):
        return None

class ItemViewSet(CreateModelMixin, BulkDestroyModelMixin, GenericViewSet):
    pagination_class = Pages
    queryset = Item.objects.all()
class StockViewSet(ReadOnlyModelViewSet):
    scopes = {
        "list": "stock:read",
        "retrieve": [
            "stock:read",
        ],
        "other": "all",
    }

class ClosedOrderViewSet(OrderViewSet):
    def refund(self, request, pk=None):
        return None

class FormView(APIView):
    def post(self, request):
        return None

class LoginFormView(FormView):
    pass

class OrderFeed(WebSocketHandler):
    def on_message(self, message):
        self.write_message(message)`

/** The class and those that it extends. */
const family = (text: string, ...names: string[]) => names.map((name) => ({ file: 'views.py', text, name }))

test.each<[names: string, view: NonNullable<EntryDefinition['view']>, routes: string[]]>([
  ['OrderViewSet', 'on router', ['GET  8-11 2-3 3-4', 'DELETE :pk 11-13 2-3 3-4', 'POST :pk/refund 4-8 3-4']],
  ['OrderView', 'itself', ['GET  15-16', 'POST  16-18 15-16']],
  ['OrderDeleteView', 'itself', ['GET/POST  23-26']],
  ['OrderFeed', 'itself', ['WS  51-53 50-51']],
  ['ItemViewSet', 'on router', ['POST ', 'DELETE  29-30']],
  ['StockViewSet', 'on router', ['GET  30-32 32-33 36-38', 'GET :pk 30-32 33-36 36-38']],
  ['ClosedOrderViewSet OrderViewSet', 'on router', ['GET  8-11 39-40 2-3 3-4', 'DELETE :pk 11-13 39-40 2-3 3-4']],
  ['LoginFormView FormView', 'itself', ['POST  44-46 47-49 43-44']],
  ['OrderViewSet', [['put', 'refund']], ['PUT  4-8 3-4']],
  [
    'OpenOrderViewSet OrderViewSet',
    'on router',
    ['GET  8-11 19-20 2-3 3-4', 'DELETE :pk 20-22 19-20 2-3 3-4', 'POST :pk/refund 4-8 19-20 3-4'],
  ],
])('finds the routes of %s, %j', (names, view, found) => {
  const routes = django.viewRoutes?.(family(VIEWS, ...names.split(' ')), view)
  expect(
    routes?.map(({ root, path, parts }) => [root, path, ...parts.map(({ start, end }) => `${start}-${end}`)].join(' ')),
  ).toEqual(found)
})

test('finds the actions that a view set gets from a mixin, with all their methods', () => {
  const text = `class NotesMixin:
    @action(detail=True, url_path=r"notes/(?P<note_id>\\d+)")
    def note(self, request, pk=None, note_id=None):
        return Response()

    @note.mapping.delete
    def delete_note(self, request, pk=None, note_id=None):
        return Response()

class OrderViewSet(NotesMixin, ModelViewSet):
    http_method_names = ["get", "delete"]
    lookup_field = "number"
    lookup_url_kwarg = "order"

    @list_route(methods=["get"])
    def open(self, request):
        return Response()

    @detail_route()
    def items(self, request, order=None):
        return Response()

    def perform_destroy(self, order):
        order.hide()

    def get_queryset(self):
        return Order.objects.all()

    def retrieve(self, request, order=None):
        return Response(self.find())

    def find(self):
        return self.get_object()`
  const routes = django.viewRoutes?.(family(text, 'OrderViewSet', 'NotesMixin'), 'on router')
  expect(routes?.map(({ root, path, parts }) => [root, path, parts.length].join(' '))).toEqual([
    'GET  3',
    'GET :order 4',
    'DELETE :order 4',
    'GET open 3',
    'GET :order/items 3',
    'GET :order/notes/:note_id 3',
    'DELETE :order/notes/:note_id 3',
  ])
})
