import { expect, test } from 'vitest'
import { uiKind } from './map.ts'
import { roleOf } from './roles.ts'

const ROUTE = "router.get('/orders', list)\n"
const CLIENT = "import { Pool } from 'pg'\n"
const CODE = 'export function list() {}\n'

test.each([
  // Sure by path
  ['docs/handlers/notes.md', '', 'docs'],
  ['docs/api.html', '', 'docs'],
  ['docs/v1.swagger.json', '', 'docs'],
  ['src/routes/orders.test.ts', ROUTE, 'test'],
  ['tests/app/api/route.ts', '', 'test'],
  ['src/setupTests.ts', '', 'test'],
  ['src/Orders.test.tsx', 'render(<Orders />)', 'test'],
  ['shop/tests.py', '', 'test'],
  ['shop/common.py', 'class Orders(Resource):\n    def get(self): ...', 'entry'],
  ['app/api/webhooks/[id]/test/route.ts', '', 'entry'],
  ['proto/order_service.proto', '', 'schema'],
  ['src/db/migration/orders.ts', '', 'migration'],
  ['templates/orders.html', '', 'ui'],
  ['src/components/route-guard.tsx', '', 'ui'],
  ['static/js/orders.js', CODE, 'ui'],
  ['static/.eslintrc.js', '', 'config'],
  ['apps/worker/package.json', '', 'config'],
  ['api/v1/orders.swagger.json', '', 'docs'],
  ['examples/order.ts', CODE, 'docs'],
  ['examples/server.ts', ROUTE, 'entry'],
  ['src/lib/languages/de.json', '', 'other'],
  ['fixtures/server.go', 'r.GET("/orders", list)\n', 'test'],
  // Declarations precede names.
  ['src/services/orders.ts', ROUTE, 'entry'],
  ['docs/server.ts', ROUTE, 'entry'],
  ['app/routes/orders.tsx', 'export async function loader() {}', 'entry'],
  ['app/routes/orders.tsx', 'export default () => <Orders />', 'ui'],
  ['app/routes/orders[.png].tsx', 'export async function loader() {\n  return draw(<Total />)\n}', 'entry'],
  ['src/pages/orders.tsx', "export const orders = new Elysia().get('/orders', () => <Orders />)", 'entry'],
  ['app/order-actions.tsx', "'use server'\n\nexport async function place() {}", 'entry'],
  ['src/order.js', 'exports.list = async (req, res) => {\n  res.json([])\n}', 'entry'],
  ['src/auth/index.js', "const auth = module.exports = Router()\nauth.get('/login', login)", 'entry'],
  ['src/log.ts', 'export const props = (req, res) => ({ user: req.user, time: res?.time })', 'other'],
  ['src/session.ts', 'export const getSession = (req, res) => {\n  return read(req, res, KEY)\n}', 'other'],
  ['cmd/orders.go', 'import "database/sql"\n\nfunc (a *App) List(c echo.Context) error {\n}\n', 'entry'],
  [
    'shop/order_service.go',
    'func (h *Shop) place(w http.ResponseWriter, r *http.Request) *api.HandlerError {\n}\n',
    'entry',
  ],
  ['http/raw.go', 'func get(w http.ResponseWriter, r *http.Request, d *data) (int, error) {\n}\n', 'entry'],
  ['api/orders.go', 'func (r *queryResolver) Orders(ctx context.Context) ([]*Order, error) {\n}\n', 'entry'],
  [
    'shop/api_orders.py',
    'class Orders(Atomic,\n             mixins.ListModelMixin, viewsets.GenericViewSet):\n    x = 1\n',
    'entry',
  ],
  ['api/v1/orders.go', 'func register(api huma.API) {\n\thuma.Register(api, huma.Operation{\n', 'entry'],
  ['cmd/place.go', 'var place = &cobra.Command{\n', 'entry'],
  ['shop/cli.py', '@click.command()\ndef place():\n', 'entry'],
  ['shop/urls.py', 'from shop.api import api\n\nurlpatterns = api.urls\n', 'entry'],
  ['shop/admin.py', '@admin.register(Order)\nclass OrderAdmin(ShopAdmin):\n    x = 1\n', 'entry'],
  ['shop/consumers.py', 'class Orders(JsonWebsocketConsumer):\n    x = 1\n', 'entry'],
  ['shop/resources/order.py', 'class Order(views.ShopResource):\n    x = 1\n', 'entry'],
  ['src/orders.integration.ts', "describe('orders', () => {})", 'test'],
  ['src/jobs/mail.tsx', 'export function run() {\n  send(await renderEmail(<Receipt />))\n}', 'other'],
  ['src/commands/place.ts', "export const place = new Command()\n  .name('place')\n", 'entry'],
  ['src/main.ts', 'serve({\n  fetch: app.fetch,\n  port,\n})', 'entry'],
  ['src/index.js', 'createApp(config).then((app) => app.listen(config.port))', 'entry'],
  ['src/mocks.js', 'export const start = () => server.listen()', 'other'],
  ['shop/__init__.py', 'from flask import Flask\n\napp = Flask(__name__)\n', 'entry'],
  ['shop/management/commands/send.py', 'class Command(BaseCommand):\n    def handle(self): ...', 'entry'],
  ['shop/orders.py', "class Order(db.Model):\n    __tablename__ = 'orders'\n", 'data'],
  [
    'src/graphql/OrderMutations.ts',
    'export const place = {\n  type: new GraphQLNonNull(Order),\n  async resolve(_, args) {},\n}',
    'entry',
  ],
  ['src/db/schema.ts', "export const orders = pgTable('orders', { id: integer('id') })\n", 'data'],
  ['src/cart/schema.ts', 'export const cart = z.object({ id: z.string() })\n', 'schema'],
  ['src/schemas/order.js', "import { Schema } from 'mongoose'\nexport const order = new Schema({})", 'data'],
  [
    'server.js',
    "const { Schema } = require('mongoose')\nconst order = new Schema({})\napp.get('/orders', list)",
    'entry',
  ],
  ['src/collections/order.ts', "export default mongoose.model<Order>('Order', schema)", 'data'],
  ['auth/rules.py', 'class Rule:\n  """\n  @app.get("/orders")\n  """\n  def check(self): ...', 'other'],
  ['src/elements/orders.ts', "@customElement('shop-orders')\nexport class Orders extends LitElement {}", 'ui'],
  // Clear names
  ['src/services/orders.ts', CLIENT + CODE, 'service'],
  ['src/orders/OrderService.ts', CODE, 'service'],
  ['src/orders/order-repository.ts', CODE, 'data'],
  ['src/forge/list-repositories.ts', CODE, 'other'],
  ['src/orders/delete-order.controller.ts', CODE, 'entry'],
  // Other modules only pass on what they import.
  ['src/orders/controllers/index.ts', "import * as place from './place'\n\nexport { place }\n", 'entry'],
  ['src/routes/orders/index.js', "exports.place = require('./place')\n", 'entry'],
  ['src/bookstore/index.ts', "export * from './order'\n", 'other'],
  ['shop/orders/__init__.py', 'from .views import orders\n', 'entry'],
  ['shop/models/__init__.py', 'from .order import (\n    Order,\n)\n', 'data'],
  ['src/orders/controllers/place-order.ts', CODE, 'entry'],
  ['src/orders/order.repository.mongo.ts', CODE, 'data'],
  ['src/storage/postgres.ts', CLIENT + CODE, 'data'],
  ['shop/adapter/mongo/order.py', 'def find(self):\n    self.order_collection.find_one()\n', 'data'],
  [
    'internal/models/order.go',
    'type Order struct {\n\tID int `json:"id" db:"id"`\n}\n\nfunc (o Order) Sum() {\n}\n',
    'data',
  ],
  ['src/services/order-store.ts', CLIENT + CODE, 'service'],
  ['src/user-config.ts', 'export const PORT = 1', 'config'],
  // The last word of the nearest name counts.
  ['src/services/order-errors.ts', CODE, 'other'],
  ['server/order-router/place.types.ts', 'export type Place = {}', 'other'],
  ['src/order-service/utils/session.ts', CODE, 'other'],
  ['src/user-config.ts', `${CODE}${CODE}`, 'other'],
  ['services/billing/src/tax.ts', CODE, 'other'],
  ['backend/services/billing/models/tax.ts', CODE, 'other'],
  ['src/usecases/place-order/place-order.command.ts', 'export class PlaceOrder {\n  id: string\n}\n', 'other'],
  ['src/usecases/place-order/place-order.ts', 'export class PlaceOrder {\n  execute() {\n  }\n}\n', 'service'],
  ['src/client/http.ts', 'export function GET(url: string) {}', 'other'],
  // Vague names need an import.
  ['sync/orders_to_repo.py', 'from django.db.models import Q\n\ndef place():\n', 'other'],
  ['src/db/client.ts', CLIENT, 'data'],
  ['src/models/order.ts', 'export class Order {}', 'other'],
  ['server/queries/order.queries.js', `const knex = require('../knex')\n${CODE}`, 'data'],
  ['src/queries/orders.ts', `import { useQuery } from '@tanstack/react-query'\n${CODE}`, 'ui'],
  ['src/routes/orders.ts', `import { wrap } from 'express'\n${CODE}`, 'entry'],
  ['src/routes/orders.ts', CODE, 'other'],
  ['handlers/orders.py', 'from flask import request\n\ndef place():\n', 'entry'],
  ['handlers/pay.py', 'from fastapi import HTTPException\n\ndef pay():\n    """Sends a request."""\n', 'other'],
  [
    'views/orders.py',
    'from tornado import web\n\nclass Orders(Base):\n    def get(self):\n        self.write("")\n',
    'entry',
  ],
  ['shop/crud/settings.py', 'def find():\n', 'data'],
  ['orders_db/views.py', 'from django import db\nfrom django.shortcuts import render\n\ndef home(request):\n', 'entry'],
  ['handlers/database/orders.py', 'import re\n\ndef place():\n', 'other'],
  ['handlers/database/order_handler.py', 'from sqlalchemy import select\n\ndef place():\n', 'data'],
  ['web/store/actions.ts', 'export const actions: ActionTree<State> = {}', 'other'],
  ['services/store/sqlstore/old_orders.go', 'import "database/sql"\n\nfunc Place() {\n}\n', 'data'],
  ['services/store/sqlstore/orders.go', 'func (s *Store) Place() {\n\ttx, err := s.db.BeginTx(ctx, nil)\n}\n', 'data'],
  ['services/shop/store/mongo/orders.go', 'import "go.mongodb.org/mongo-driver/v2/bson"\n\nfunc Find() {\n}\n', 'data'],
  ['internal/storage/orders.go', 'func (s *Storage) Count() {\n\ts.db.QueryRow(query)\n}\n', 'data'],
  [
    'internal/api/api.go',
    'func (s *Shop) Place(ctx context.Context, r *connect.Request[v1.Order]) (*connect.Response[v1.Receipt], error) {\n}\n',
    'entry',
  ],
  ['server/smtp/handler.go', 'func (s *Server) serve(conn net.Conn) {\n}\n', 'entry'],
  ['store/datastore/orders.go', 'func (s store) Place(o *Order) error {\n\t_, err := s.engine.Insert(o)\n}\n', 'data'],
  [
    'api/vendor/github.com/a/b/handlers.go',
    'import "net/http"\n\nfunc Show(w http.ResponseWriter, r *http.Request) {\n}\n',
    'other',
  ],
  ['web/assets/auto-imports.d.ts', "import type { Ref } from 'vue'\nimport { ref } from 'vue'\n", 'other'],
  // Imports alone aren't sufficient.
  ['src/scanner.ts', CLIENT + CODE, 'other'],
  ['src/job/worker.ts', CODE, 'other'],
  ['cmd/main.go', 'import "database/sql"\n\nfunc main() {\n}\n', 'other'],
  ['shop/maps.py', 'from flask import current_app\n', 'other'],
  ['gen/order_service.pb.go', '// Code generated by protoc-gen-go. DO NOT EDIT.\n', 'other'],
  [
    'gen/shop.connect.go',
    '// Code generated by protoc-gen-connect-go. DO NOT EDIT.\n\nfunc (c *shopClient) Place(ctx context.Context, r *connect.Request[v1.Order]) error {\n}\n',
    'other',
  ],
  ['web/router/index.js', "import Vue from 'vue'\n", 'ui'],
])('finds the layer of %s by its path and text', (path, text, layer) => {
  expect(roleOf(path, { own: [] }, text)).toBe(layer)
})

test("prefers a repository's own layers", () => {
  expect(roleOf('db/README.md', { own: [{ layer: 'data', match: /^db\// }] }, '')).toBe('data')
})

test.each([
  ['src/hooks/useCart.tsx', 'hook'],
  ['src/hooks/use-cart.ts', 'hook'],
  ['src/cart/hooks.ts', 'hook'],
  ['src/components/user.tsx', 'component'],
  ['app/orders/page.tsx', 'page'],
  ['web/app/layout.tsx', 'page'],
  ['src/OrdersPage.tsx', 'page'],
  ['src/components/Button.tsx', 'component'],
  ['src/pages/orders/components/Total.tsx', 'component'],
  ['src/pages/orders/TotalComponent.tsx', 'component'],
  ['src/pages/orders/RefundDialog.tsx', 'component'],
  ['src/pages/orders/columns.ts', undefined],
  ['src/hooks/orders.ts', 'hook'],
  ['web/static/js/orders.js', undefined],
  ['templates/orders.html', 'page'],
  ['templates/includes/total.html', 'component'],
  ['src/orders.component.html', 'component'],
  ['src/components/pages/orders/table.tsx', 'component'],
  ['src/views/Orders.vue', 'page'],
  ['src/views/orders/components/Total.vue', 'component'],
  ['src/routes/orders/+page.svelte', 'page'],
  ['src/routes/orders/order-form.svelte', 'component'],
  ['src/routes/orders/$id.tsx', 'page'],
  ['src/routes/orders/-table/row.tsx', 'component'],
  ['app/routes/orders.$id/route.tsx', 'page'],
  ['app/routes/orders.$id/Total.tsx', 'component'],
  ['app/routes/shop.$id+/orders.tsx', 'page'],
])('%s is a %s', (path, kind) => {
  expect(uiKind(path)).toBe(kind)
})

test("doesn't take the components next to a page for pages", () => {
  const files = ['src/pages/Orders/index.tsx', 'src/pages/Orders/Editor.tsx', 'src/pages/Login/Join.tsx']
  const kinds = files.map((path) => uiKind(path, new Set(files)))
  expect(kinds).toEqual(['page', 'component', 'page'])
})
