import { expect, test } from 'vitest'
import { goRoutes } from './routes.ts'

const GATE = 'import "net/http"\n'
const routes = (text: string) =>
  goRoutes.entries?.(GATE + text, 'api.go').map(({ root, field, handler = '-' }) => `${root} ${field} ${handler}`)

test.each([
  ['mux.HandleFunc("POST /orders/{id}", h.Create)', 'POST /orders/:id h.Create'],
  ['mux.HandleFunc("/orders/{id:[0-9]+}", h.Create)', 'ALL /orders/:id h.Create'],
  ['mux.HandleFunc("GET api.example.com/files/{rest...}", h.File)', 'GET /files/:rest h.File'],
  ['r.With(auth, only("admin")).Get("/me", h.Me)', 'GET /me h.Me'],
  ['router.Handle("GET", "/orders/:id", h.Get)', 'GET /orders/:id h.Get'],
  ['r.Match([]string{"GET", "HEAD"}, "/health", h.Health)', 'GET /health h.Health'],
  ['m.Route("/health", "GET,HEAD", h.Health)', 'GET /health h.Health'],
  ['m.Methods("GET, HEAD", "/health", h.Health)', 'GET /health h.Health'],
  ['r.Any("/ping", h.Ping)', 'ALL /ping h.Ping'],
  ['r.ANY("/ping", h.Ping)', 'ALL /ping h.Ping'],
  ['r.HandleFunc("/years/{year:[0-9]{4}}", h.Year).Methods(http.MethodGet)', 'GET /years/:year h.Year'],
  ['mux.HandleFunc("GET /orders/{$}", h.List)', 'GET /orders h.List'],
  ['r.Path("/orders").Methods("GET").HandlerFunc(h.List)', 'GET /orders h.List'],
  ['api.PathPrefix("/raw").\n\tHandler(h.Raw).Methods("GET")', 'GET /raw h.Raw'],
  ['orders := r.Path("/orders").Subrouter()\norders.Methods("PUT").HandlerFunc(h.Edit)', 'PUT /orders h.Edit'],
  ['api.With(\n\tlimit(func() {\n\t}),\n).Post("/orders", h.Add)', 'POST /orders h.Add'],
  ['api.\n\tWith(limit(func() {\n\t})).\n\tPost("/orders", h.Add)', 'POST /orders h.Add'],
  ['users.Handle("", h.Users).Methods("GET")', 'GET / h.Users'],
  ['r.\n\tName("orders").\n\tMethods("GET").\n\tPath("/orders").\n\tHandlerFunc(h.List)', 'GET /orders h.List'],
  ['g.Group("/user").Use(auth).POST("", h.Add)', 'POST /user h.Add'],
  ['r.Get("/orders/", auth, http.HandlerFunc(h.List))', 'GET /orders h.List'],
  ['r.Get("/", orders.Create(db, opts(1)))', 'GET / orders.Create'],
  ['r.Post("/x", &handler)', 'POST /x handler'],
  ['const admin = "/admin"\nr.Get(admin+"/login", h.Login)', 'GET /admin/login h.Login'],
  ['r.GET(c.Base+"/files/"+paths.Images+"/:id", h.File)', 'GET /files/*/:id h.File'],
  ['mux.Get(c.Base, h.Home)\nmux.Get(c.Base+"orders/", h.List)', ['GET / h.Home', 'GET /orders h.List']],
  ['path := "/orders"\npath = c.Base + path\nr.Get(path+"/:id", h.Show)', 'GET /orders/:id h.Show'],
  ['mux.HandleFunc(orders.List, h.List)\nimport "shop/orders"', 'ALL /|orders.List| h.List'],
  ['r.Mount("/metrics", promhttp.Handler())\nr.Mount("/orders", orders.Routes())', 'ALL /metrics promhttp.Handler'],
  ['s.handle("POST /orders", s.create())', 'POST /orders s.create'],
  ['app.Add(fiber.MethodGet, "/orders/:id<int>", h.Show)', 'GET /orders/:id h.Show'],
  ['mux.HandleFunc(http.MethodGet+" /orders", h.List)', 'GET /orders h.List'],
  [
    'r.HandleFunc("/orders", func(w http.ResponseWriter, r *http.Request) {\n\ta()\n\tb()\n\tc()\n}).Methods("POST")',
    'POST /orders -',
  ],
  ['r.Group("/a").Static("/img", "./img")\nr.StaticFile("/b.png", "b.png")', ['GET /a/img/* -', 'GET /b.png -']],
  ['const base = "/v1"\nr.Get(base+"/a", h.A)\nfunc read(base, name string) {}', 'GET /v1/a h.A'],
  ['s.handle("/orders/{order-id}", s.show)', 'ALL /orders/:order-id s.show'],
  ['r.Route(s.BaseURL, func(r chi.Router) {\n\tr.Get("/orders", h.List)\n})', 'GET /|s.BaseURL|/orders h.List'],
  ['r.Get(options.BaseURL+"/orders", wrapper.List)', 'GET /orders wrapper.List'],
  ['mux.HandleWithLogin("/orders", h.List)', 'ALL /orders h.List'],
  ['import "shop/paths"\nr.POST(paths.Login, h.Login)', 'POST /|paths.Login| h.Login'],
  [
    'const (\n\tKey = "id"\n\tBase = "/shops/:" + Key\n\tPath = Base +\n\t\t"/orders" // all of them\n)\nr.Handle(http.MethodGet, Path, h.List)',
    'GET /shops/:id/orders h.List',
  ],
  ['r.Get(healthPath, h.Health)', 'GET /|healthPath| h.Health'],
  ['import "shop/paths"\nmux.HandleFunc("GET "+paths.Base+"live", h.Live)', 'GET /|paths.Base|live h.Live'],
  ['r.With(auth,\n\tonly(admin)).\n\tGet(healthPath, h.Health)', 'GET /|healthPath| h.Health'],
  ['api := "/api"\norders := path.Join(api, "orders")\nr.GET(orders, h.List)', 'GET /api/orders h.List'],
  ['const health = "/health"\nmux.HandleFunc(health, h.Health)', 'ALL /health h.Health'],
  ['import "shop/paths"\nr.Get(fmt.Sprintf("/shops/{%s}", paths.ShopID), h.Shop)', 'GET /shops/:|paths.ShopID| h.Shop'],
  ['r.GET(fmt.Sprintf("/shops/%d/orders/%s", shop.ID, n+1), h.List)', 'GET /shops/:ID/orders/:n h.List'],
  ['attachHandler(http.MethodGet, "/orders", h.List)', 'GET /orders h.List'],
  ['web.routes.Register(\n\thttp.MethodGet,\n\t"/orders",\n\th.List,\n)', 'GET /orders h.List'],
  ['server.NewRoute("/orders", http.MethodGet, h.List).Log(log)', 'GET /orders h.List'],
  ['r.HandleFunc("/orders", func(w http.ResponseWriter) {\n\ta()\n\tb()\n}).Methods("PUT")', 'PUT /orders -'],
  ['routes["/orders"] = a.wrap(a.List, admin)', 'ALL /orders a.wrap'],
  ['r.Get("/files/{**}", h.Show)', 'GET /files/* h.Show'],
  ['r.GET("/debug/{name?}", h.Debug)', 'GET /debug/:name? h.Debug'],
  ['m.SetURLPrefix("/api")\nm.Get("/orders", h.List)', 'GET /api/orders h.List'],
  [
    'files := http.FileServer(dir)\nmux.Handle("/css/", http.StripPrefix("/css/", files))\nmux.Handle("/a/", http.StripPrefix("/a", api))',
    'ALL /css http.StripPrefix',
  ],
  ['r.Get(\n\t"/orders", h.List)', 'GET /orders h.List'],
  ['r.Group(withBase("/v1")).GET("/orders", h.List)', 'GET /v1/orders h.List'],
  ['api := r.Group(".")\napi.Group("/v1").GET("/orders", h.List)', 'GET /v1/orders h.List'],
  ['HandleFunc("api", show)', 'ALL /api show'],
  ['r.HandleFunc(s.withBase("/orders"), h.List).Methods("GET")', 'GET /orders h.List'],
  ['r.Group(os.Getenv("BASE_PATH")).GET("/orders", h.List)', 'GET /orders h.List'],
  ['r.Post("/orders", // the till\n  h.Create, // makes one\n)', 'POST /orders h.Create'],
  ['r.Post("/orders", func(w http.ResponseWriter, req *http.Request) {\n})', 'POST /orders -'],
])('%s', (line, found) => expect(routes(line)).toEqual([found].flat()))

test('adds the prefixes of groups, closures and subrouters', () => {
  const text = `
func main() {
	api := s.router.Group("/api")
	admin := api.Group("/admin")
	admin.GET("/users", h.Users)
	v2 := r.PathPrefix("/v2").Subrouter()
	v2.HandleFunc("/health", h.Health)
	v2.HandleFunc("/orders", h.List).
		Methods("POST", "PUT")
	r.Route("/shops", func(r chi.Router) {
		r.Route("/{shop}", func(r chi.Router) { r.Get("/short", h.Short) })
		r.Get("/{id}", h.Shop)
	})
	r.Get("/after", h.After)
	v3 := r.Mount("/v3")
	v3.Group().Route(func(open *routegroup.Bundle) {
		open.HandleFunc("GET /carts", h.Carts)
		open.Mount("/feeds").Route(func(r *routegroup.Bundle) {
			r.HandleFunc("GET /new", h.Feed)
		})
	})
	registerOrders(api,
		db)
	registerItems(handler, v2.PathPrefix("/items").Subrouter())
}

func registerItems(handler *Handler, r *mux.Router) {
	r.HandleFunc("/all", h.Items).Methods("HEAD", "GET")
}

func registerOrders(r chi.Router) {
	r.Post("/refund", h.Refund)
}
`
  expect(routes(text)).toEqual([
    'GET /api/admin/users h.Users',
    'ALL /v2/health h.Health',
    'POST /v2/orders h.List',
    'PUT /v2/orders h.List',
    'GET /shops/short h.Short',
    'GET /shops/:id h.Shop',
    'GET /after h.After',
    'GET /v3/carts h.Carts',
    'GET /v3/feeds/new h.Feed',
    'GET /v2/items/all h.Items',
    'POST /api/refund h.Refund',
  ])
})

test('finds the router that a name refers to on each line', () => {
  const text = `
func Load(e *gin.Engine, auth gin.HandlerFunc) {
	orders := e.Group("/orders")
	{
		orders.GET("", h.List)
		orders := orders.Group("/:id").Use(auth)
		orders.GET("", h.Show)
	}
	orders.POST("", h.Place)
	items(auth, orders.Group("/items"))
	admin := chi.NewRouter()
	admin.Get("/", h.Admin)
	e.Mount("/admin", admin)
	s.api = e.Group("/api")
}

func (s *Server) routes() {
	s.api.GET("/health", h.Health)
}

func items(auth gin.HandlerFunc, r *gin.RouterGroup) {
	r.GET("/new", h.New)
}

func New() {
	r := chi.NewRouter()
	r.Mount("/shops", shops{}.Routes())
	r.Mount("/tags", s.tagRoutes())
}

func (s *Server) tagRoutes() chi.Router {
	return tags{
		db: s.db,
	}.Routes()
}

func (t tags) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/{id}", t.Show)
	return r
}

func (s shops) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/{id}", s.Show)
	return r
}
`
  expect(routes(text)).toEqual([
    'GET /orders h.List',
    'GET /orders/:id h.Show',
    'POST /orders h.Place',
    'GET /admin h.Admin',
    'GET /api/health h.Health',
    'GET /orders/items/new h.New',
    'GET /tags/:id t.Show',
    'GET /shops/:id s.Show',
  ])
})

test('lists the routes of a function for each router that it gets', () => {
  const text = `
func main() {
	orders(r.Group("/v1"))
	orders(r.Group("/v2"))
}

func orders(r *gin.RouterGroup) {
	r.GET("/orders", h.List)
}
`
  expect(routes(text)).toEqual(['GET /v1/orders h.List', 'GET /v2/orders h.List'])
})

test('lists the routes of a function for each path that it is given', () => {
  const text = `
func (a *API) routes() {
	r.Route("/v1", func(r chi.Router) {
		a.resource(r, "/orders", a.orders)
		a.resource(r, "/shops", a.shops)
	})
}

func (a *API) resource(r chi.Router, path string, store Store) {
	r.Route(path, func(r chi.Router) {
		r.Get("/", list(store))
	})
	r.Get(path+"/{id}", show(store))
}
`
  expect(routes(text)).toEqual([
    'GET /v1/orders list',
    'GET /v1/shops list',
    'GET /v1/orders/:id show',
    'GET /v1/shops/:id show',
  ])
})

test('reads a route for each value of a loop', () => {
  const text = `
	versions := []string{"/v1", "/v2"}
	for _, version := range versions {
		r.GET(version+"/orders", h.List)
	}
	for _, path := range []string{"/health", "/ready"} {
		mux.HandleFunc(path, h.Health)
	}
	for _, path := range paths {
		mux.HandleFunc(path, h.Other)
	}
`
  expect(routes(text)).toEqual([
    'GET /v1/orders h.List',
    'GET /v2/orders h.List',
    'ALL /health h.Health',
    'ALL /ready h.Health',
  ])
})

test('reads groups without a router of their own, and routes that share a path', () => {
  const text = `
func routes(m *macaron.Router) {
	m.Group("/shops", func() {
		m.Get("", h.Shops)
		m.Group("/:shop([0-9]+)", func() {
			m.Combo("/orders", auth()).Get(h.List).
				Post(bind(Order{}), h.Create)
		}, admin)
	})
	m.Get("/health", h.Health)
}
`
  expect(routes(text)).toEqual([
    'GET /shops h.Shops',
    'GET /health h.Health',
    'GET /shops/:shop/orders h.List',
    'POST /shops/:shop/orders h.Create',
  ])
})

test('reads tables of routes, with the router that gets them', () => {
  const text = `
func routes(r *mux.Router) {
	api := r.PathPrefix("/api").Subrouter()
	table := []route{
		{"GET", "/orders/{id}", h.Show(db)},
		{Name: "Create", Path: "/orders", Method: http.MethodPost, Handler: h.Create},
	}
	for _, each := range table {
		api.Methods(each.Method).Path(each.Path).Handler(each.Handler)
	}
}

var requests = []request{{"GET", "/orders", nil}}
`
  expect(routes(text)).toEqual(['GET /api/orders/:id h.Show', 'POST /api/orders h.Create'])
})

test('reads lists of patterns that a loop registers', () => {
  const text = `
func routes(mux *http.ServeMux) {
	orders := map[string]http.HandlerFunc{
		"GET /orders": h.List,
		"/health":     health,
	}
	for pattern, handler := range orders {
		mux.HandleFunc(pattern, handler)
	}
	shops := []struct {
		pattern string
		handler http.HandlerFunc
	}{
		{"GET /shops", h.Shops},
		{pattern: "POST /shops/{id}", handler: h.AddShop},
	}
	for _, each := range shops {
		mux.HandleFunc(each.pattern, each.handler)
	}
	for path, total := range map[string]int{"/orders": 1} {
		count(path, total)
	}
}
`
  expect(routes(text)).toEqual([
    'GET /orders h.List',
    'ALL /health health',
    'GET /shops h.Shops',
    'POST /shops/:id h.AddShop',
  ])
})

test('reads a table in a file that imports no router', () => {
  const text = 'routes := []*router.Route{\n\t{Method: "GET", Path: "/orders", Handler: h.List},\n}\n'
  expect(goRoutes.entries?.(text, 'api.go')).toMatchObject([{ root: 'GET', field: '/orders', handler: 'h.List' }])
  const permissions =
    'needed := []RoutePermission{\n\t{"GET", "/orders", MayRead},\n\t{Method: "GET", Path: "/shops", All: true},\n}\n'
  expect(goRoutes.entries?.(permissions, 'api.go')).toEqual([])
})

test('reads a table whose routes share a prefix', () => {
  const text = `
func register(server *rest.Server, ctx *svc.Context) {
	server.AddRoutes([]rest.Route{
		{
			Method:  http.MethodGet,
			Path:    "/orders/:id",
			Handler: showOrder(ctx),
		},
	}, rest.WithPrefix("/v1"))
	server.AddRoutes([]rest.Route{{Method: http.MethodGet, Path: "/health", Handler: health}})
}
`
  expect(routes(text)).toEqual(['GET /v1/orders/:id showOrder', 'GET /health health'])
})

test('reads operations that name their method and path', () => {
  const text = `
func register(api huma.API) {
	huma.Register(api, huma.Operation{
		OperationID: "list",
		Path:        "/orders/{id}",
		Method:      http.MethodGet,
	}, h.List)
	huma.Register(api, withScope(huma.Operation{Method: "POST", Path: "/orders"}, write), func(ctx context.Context) {})
}
`
  expect(routes(text)).toEqual(['GET /orders/:id h.List', 'POST /orders -'])
})

test('finds the end of a registration, and reads a changed line without its imports', () => {
  const text = `${GATE}r.Get("/a", func(w http.ResponseWriter) {\n\tw.Write("}")\n})\nr.Get("/b", h.B)\n`
  expect(goRoutes.entries?.(text, 'a.go').map(({ line, end }) => [line, end])).toEqual([
    [2, 5],
    [5, 6],
  ])
  expect(goRoutes.entries?.('r.Get("/x", h.X)', 'a.go')).toMatchObject([{ field: '/x', handler: 'h.X' }])
  expect(goRoutes.entries?.('r.Get("/x", h.X)\n', 'a.go')).toEqual([])
})

test.each([
  ['r.Mount("/orders", orders.Routes())', [{ prefix: '/orders', name: 'orders.Routes' }]],
  ['r.With(auth).Route("/orders", orders.Routes)', [{ prefix: '/orders', name: 'orders.Routes' }]],
  ['r.Route("/orders", orders.Routes(db))', [{ prefix: '/orders', name: 'orders.Routes' }]],
  [
    'import "shop/paths"\ns.MountRouter("Shop API", paths.API+"/shop", newShop(db))',
    [{ prefix: '/|paths.API|/shop', name: 'newShop' }],
  ],
  ['r.Mount("/orders", orders.New(db).Routes())', [{ prefix: '/orders', name: 'orders.Routes' }]],
  [
    'const base = "/v1"\napi.HandlerFromMuxWithBaseURL(server{}, r, base)',
    [{ prefix: '/v1', name: 'api.HandlerFromMuxWithBaseURL' }],
  ],
  [
    'api.HandlerWithOptions(server, api.ChiServerOptions{\n\tBaseURL: "/v1",\n\tBaseRouter: r,\n})',
    [{ prefix: '/v1', name: 'api.HandlerWithOptions' }],
  ],
  ['api := r.Group("/api/{shop}")', [{ prefix: '/api/:shop' }]],
  ['r.Route("/orders", func(r chi.Router) {', [{ prefix: '/orders' }]],
  ['register(r.Group("/"))', []],
  [
    'e := echo.New()\ngroup := e.Group("/api")\napi := humaecho.NewWithGroup(e, group, config)\norders.Register(api)',
    [
      { prefix: '/api', name: 'humaecho.NewWithGroup' },
      { prefix: '/api', name: 'orders.Register' },
      { prefix: '/api' },
    ],
  ],
  [
    'api := r.PathPrefix("/api").Subrouter()\nh.APIRouter = api\norders.Register(s.h.ShopRouter, db)',
    [
      { prefix: '/api', name: '@APIRouter', member: '@APIRouter' },
      { prefix: '/', name: 'orders.Register', on: '@ShopRouter' },
      { prefix: '/api' },
    ],
  ],
  [
    'type Server struct {\n\torders *orders.Handler\n}\nhttp.StripPrefix("/api", s.orders).ServeHTTP(w, r)',
    [{ prefix: '/api', name: 'orders.Handler' }],
  ],
  [
    'func (a *API) Route(r server.Router) {\n\tgroup := r.AttachGroup("/api")\n\ta.orders.Route(group.Handle)\n\ta.shops.Route(r)\n}',
    [
      { prefix: '/api', name: 'a.orders.Route', on: 'API.Route' },
      { prefix: '/', name: 'a.shops.Route', on: 'API.Route' },
    ],
  ],
  [
    'api := r.Group("/api")\norders.Register(api.Group("/orders"))\nshops.Register(api)',
    [
      { prefix: '/api/orders', name: 'orders.Register' },
      { prefix: '/api', name: 'shops.Register' },
      { prefix: '/api' },
    ],
  ],
])('mounts: %s', (text, mounts) => expect(goRoutes.mounts?.find(text)).toEqual(mounts))

test.each([
  ['a client', 'import "github.com/go-resty/resty/v2"\nd.Get(API+"/list", func(r *resty.Request) {})\n'],
  ['a method that returns an error', 'err := c.Get("/orders", &orders)\nreturn c.shop.Delete("/orders", id)'],
  ['a method without a handler', 'c.Get("/orders", nil)'],
  ['a table without handlers', 'list := []route{\n\t{Method: "GET", Path: "/orders", Command: "orders.list"},\n}'],
  ['a path that is never found', 'mux.Handle("/api/", http.NotFoundHandler())'],
  [
    'a wrapper around a router',
    'func (m mux) Handle(p string, h http.Handler) {\n\tm.r.Handle(path.Join(m.base, p), h)\n}',
  ],
  ['a comment', '/*\nr.Get("/orders", h.List)\n*/'],
  ['a template of code', 'const code = `\nr.Get("/orders", h.List)\n`'],
])('finds no route in a request or example: %s', (_, text) => expect(routes(text)).toEqual([]))
