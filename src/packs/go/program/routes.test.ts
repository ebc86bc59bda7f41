/*
 * Runs goRoutesOf on small Go programs written as text and compares the routes it finds with the
 * expected ones. One helper cuts such a text into files held in memory, builds the names and
 * lookup functions that the search asks for, and adds to each route the piece of source it points
 * at. The large table checks method and path across routers and frameworks, and three single tests
 * check which file, call and handler a route is tied to. The last table feeds in broken or
 * fast-growing code and asks only that a normal file beside it still gives its route. The tests
 * share nothing that changes, so they can run in any order.
 */
import { expect, test } from 'vitest'
import { keeping } from '../../../../common/once.ts'
import { indexPackages } from '../packages.ts'
import { translateGo } from './declarations.ts'
import { knownNames } from './known-names.ts'
import { goProgram, goRoutesOf } from './routes.ts'

/**
 * goProgram.ere is written as a POSIX extended expression, and JavaScript has no [[:space:]]: it
 * would read a set of the characters in "[:space" followed by a literal "]". The exact text is
 * therefore swapped for \s, and String.raw keeps the backslash that a plain string would drop.
 * Other POSIX classes, or [:space:] inside a larger set, are not converted, so using one in the
 * expression means extending this line. The m flag lets ^ and $ match at each line. There is no g
 * flag, because test() would then remember its last position and could skip matches in the next
 * file.
 */
const FILES = new RegExp(goProgram.ere.replaceAll('[[:space:]]', String.raw`\s`), 'm')

/** Runs a program whose files start with lines like "=== shop/orders.go". */
function routesOf(program: string) {
  // Maps each path to its text. The module is called shop, which is why the programs import
  // "shop/orders" for code under orders/. The program is cut at each "=== " that starts a line, so
  // "=== main.go\npackage main\n" gives the piece "main.go\npackage main\n" and then the entry
  // main.go with "package main\n". Go code in a program must not have a line that starts with this
  // marker. Later entries replace earlier ones: a program could bring its own go.mod, and of two
  // files with the same path the last one counts.
  const texts = new Map([
    ['go.mod', 'module shop\n'],
    ...program.split(/^=== /m).flatMap((each): [string, string][] => {
      // The first line of a piece is the path and the remainder is the text, with [\s\S] because a
      // dot would stop at the first line break. The templates start with a line break, so the
      // split also yields a first piece of just "\n"; it has no character for \S+, exec returns
      // null, and the empty array leaves path undefined. The same happens to a marker line with a
      // space in its path or after it: that file silently drops out of the program, which is worth
      // checking when a new row finds nothing.
      const [, path, text = ''] = /^(\S+)\n([\s\S]*)$/.exec(each) ?? []
      // The double brackets matter: flatMap removes one level, so a [path, text] pair stays whole
      // for the Map, whereas a single pair would be spread into two loose strings. The empty list
      // makes a piece without a path vanish instead of adding an entry with an undefined key.
      return path ? [[path, text]] : []
    }),
  ])
  // A path that is not in the program reads as an empty text instead of throwing. The same
  // function serves the package index, the filter below, the translation and the final slice, so
  // they all see identical text. That matters for the slice, whose offsets count characters of
  // exactly this string.
  const textOf = (file: string) => texts.get(file) ?? ''
  // Go files alone, in the order in which the program lists them. Other files, such as go.mod,
  // conf/routes of the Revel row and proto/shop.proto of the gateway row, stay out of this list,
  // yet their paths are in the sets given to indexPackages and knownNames, and textOf can read
  // them. The routes that those two rows expect from such files depend on that, so the sets must
  // keep being built from all keys of the map and not from this list.
  const files = [...texts.keys()].filter((file) => file.endsWith('.go'))
  // The search starts from the files that match FILES, but names cover the whole program and
  // filesWith below looks through every Go file, so one that the expression passes over can still
  // be brought in. Each result then gets a text: the part of its file between code.from and
  // code.to. Tests can thus state which call a route points at as readable source, such as
  // a.handle(http.MethodGet, "/orders", a.list), instead of as offsets that shift with each edit
  // of a program.
  return goRoutesOf({
    names: knownNames(indexPackages(new Set(texts.keys()), textOf), new Set(texts.keys())),
    files: files.filter((file) => FILES.test(textOf(file))),
    textOf,
    codeOf: keeping((file) => translateGo(textOf(file))),
    // Finds files by plain, case-sensitive substring, not by whole word: asking for "Add" also
    // returns a file that only has "AddPrivate". The answer is thus a list of candidates, which
    // may hold files that never use the name itself. One matching name is enough, and a file comes
    // back once even if several match. An empty list of names finds no file, while an empty string
    // among them would match all files.
    filesWith: (names) => files.filter((file) => names.some((name) => textOf(file).includes(name))),
  }).map((route) => ({ ...route, text: textOf(route.file).slice(route.code.from, route.code.to) }))
}

// Each row holds a title for %s, a Go program and the routes expected from it. What is absent
// counts too: in the row on settings, /shops behind the variable WithShops = false is expected,
// but /old behind the constant isOld = false is not, and the row on own dispatchers leaves out the
// client's /remote. ALL means that the method is not narrowed down: users, which merely acts on
// POST, gives ALL, while orders, whose default case answers with an error, gives GET/POST.
// Backticks of Go struct tags need a backslash within these templates.
test.each([
  [
    'net/http, with an optional prefix, and with methods that are empty or only known when the program runs',
    `
=== main.go
package main
import (
	"net/http"
	"github.com/gin-gonic/gin"
)
func main() {
	mux := http.NewServeMux()
	addHealth(mux)
	admin := http.NewServeMux()
	addHealth(admin, "/admin")
	add(mux, "", "/files")
	r := gin.New()
	for method, handler := range handlers() {
		r.Handle(method, "/plugins/:name", handler)
	}
}
func addHealth(mux *http.ServeMux, prefix ...string) {
	base := "/health"
	if len(prefix) > 0 {
		base = prefix[0]
	}
	mux.HandleFunc("GET "+base+"/live", live)
}
func add(mux *http.ServeMux, method, path string) { mux.HandleFunc(method+" "+path, files) }
`,
    ['ALL /files', 'ALL /plugins/:name', 'GET /admin/live', 'GET /health/live'],
  ],
  [
    'net/http, with methods and hosts in patterns',
    `
=== main.go
package main
import "net/http"
const health = "/health"
func main() {
	mux := http.NewServeMux()
	mux.HandleFunc("GET /orders/{$}", list)
	mux.HandleFunc("GET api.example.com/files/{rest...}", file)
	mux.HandleFunc(http.MethodGet+" /shops/{id}", shop)
	mux.HandleFunc(health, func(w http.ResponseWriter, r *http.Request) {})
	api := http.NewServeMux()
	api.HandleFunc("/tags", tags)
	mux.Handle("/api/", http.StripPrefix("/api", logged(api)))
	http.Handle("/metrics", promhttp.Handler())
}
func isKnown(mux *http.ServeMux, r *http.Request) bool {
	_, pattern := mux.Handler(r)
	return pattern != "" && cache.Get("/known", func() bool { return true })
}
func logged(next http.Handler) http.Handler {
	return http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {
		next.ServeHTTP(w, r)
	})
}
`,
    ['ALL /api/tags', 'ALL /health', 'ALL /metrics', 'GET /files/*', 'GET /orders', 'GET /shops/:id'],
  ],
  [
    'net/http, with handlers that reject or ignore other methods',
    `
=== main.go
package main
import "net/http"
type Tags struct{}
func (t *Tags) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	if http.MethodPut != r.Method {
		w.WriteHeader(http.StatusMethodNotAllowed)
		return
	}
}
func main() {
	http.HandleFunc("/orders", orders)
	http.HandleFunc("/carts", only(http.MethodPost, carts))
	http.Handle("/tags", &Tags{})
	http.HandleFunc("/users", users)
	http.HandleFunc("/notes", notes)
}
func notes(w http.ResponseWriter, r *http.Request) {
	note, err := find(r)
	if err != nil {
		w.WriteHeader(404)
		return
	}
	switch {
	case r.Method == "GET":
		show(w, note)
	case r.Method == "DELETE":
		remove(w, note)
	}
}
func orders(w http.ResponseWriter, r *http.Request) {
	switch r.Method {
	case http.MethodPost:
		create(w)
	case http.MethodGet, http.MethodHead:
		list(w)
	default:
		http.Error(w, "not found", http.StatusNotFound)
	}
}
func only(method string, next http.HandlerFunc) http.HandlerFunc {
	return func(w http.ResponseWriter, r *http.Request) {
		if r.Method != method {
			http.Error(w, "method not allowed", 405)
			return
		}
		next(w, r)
	}
}
func carts(w http.ResponseWriter, r *http.Request) {}
func users(w http.ResponseWriter, r *http.Request) {
	if r.Method == http.MethodPost {
		create(w)
	}
}
`,
    ['ALL /users', 'GET/DELETE /notes', 'GET/POST /orders', 'POST /carts', 'PUT /tags'],
  ],
  [
    'gorilla/mux, with a table in a named result',
    `
=== main.go
package main
import "github.com/gorilla/mux"
type Route struct { Name, Method, Pattern string; Handler http.HandlerFunc }
type Routes struct { Routes []Route }
func newRoutes(orders *Orders) (routes *Routes, err error) {
	routes = new(Routes)
	routes.Routes = []Route{{"List", "GET", "/orders", orders.list}, {"Create", "POST", "/orders", orders.create}}
	return
}
func main() {
	r := mux.NewRouter()
	api, _ := newRoutes(&Orders{})
	for _, route := range api.Routes {
		r.PathPrefix("/api").Subrouter().Methods(route.Method).Path(route.Pattern).Name(route.Name).Handler(logged(route.Handler))
	}
	r.NewRoute().Handler(orders).Methods("PUT").PathPrefix("/{version}").Path("/orders")
	r.PathPrefix("/files").Handler(files)
	r.PathPrefix("/logs").Handler(logs).Methods("GET")
	r.PathPrefix("/v1").Path("/carts").Handler(carts)
}
`,
    ['ALL /files/*', 'ALL /v1/carts', 'GET /api/orders', 'GET /logs', 'POST /api/orders', 'PUT /:version/orders'],
  ],
  [
    'Chi, with functions that get a context of the application, and types for routes',
    `
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/app"
	"shop/routes"
)
func newSite(ctx app.Context) chi.Router {
	site := newBase(ctx)
	mountOrders(ctx, site)
	return site
}
func newBase(ctx app.Context) chi.Router { return chi.NewRouter() }
func mountOrders(ctx app.Context, site chi.Router) { site.Get("/orders", list) }
func NewCartRouter() routes.Router {
	r := &cartRouter{}
	r.init()
	return r
}
func (r *cartRouter) init() { r.routes = []routes.Route{routes.NewPost("/carts", r.create)} }
type cartRouter struct { routes []routes.Route }
func (r *cartRouter) create(w http.ResponseWriter, r *http.Request) {}
=== app/app.go
package app
type Context struct{}
=== routes/routes.go
package routes
import "net/http"
type Route struct { method, path string; handler Handler }
func New(method, path string, handler Handler) Route { return Route{method: method, path: path, handler: handler} }
func NewPost(path string, handler Handler) Route { return New(http.MethodPost, path, handler) }
`,
    ['GET /orders', 'POST /carts'],
  ],
  [
    'Chi, with closures, mounted routers of other packages, and an address that a caller gives',
    `
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/orders"
)
func main() {
	r := chi.NewRouter()
	r.With(auth, only("admin")).Get("/me", me)
	r.Route("/shops", func(r chi.Router) {
		r.Route("/{shop:[0-9]+}", func(r chi.Router) { r.Get("/", shop) })
		resource(r, "/tags", tags)
	})
	r.Mount("/orders", orders.New(db).Routes())
}
func resource(r chi.Router, path string, store Store) {
	r.Get(path+"/{id}", show(store))
}
=== orders/orders.go
package orders
import "github.com/go-chi/chi/v5"
type Orders struct { db DB }
func New(db DB) *Orders { return &Orders{db: db} }
func (o *Orders) Routes() chi.Router {
	r := chi.NewRouter()
	r.Post("/", o.Create)
	return r
}
`,
    ['GET /me', 'GET /shops/:shop', 'GET /shops/tags/:id', 'POST /orders'],
  ],
  [
    'Gin, with groups in fields and loops, a setting, and functions that other files call',
    `
=== server.go
package shop
import "github.com/gin-gonic/gin"
type Server struct { api *gin.RouterGroup }
func New(c *Config) *Server {
	e := gin.Default()
	e.RedirectTrailingSlash = true
	for range c.Listeners {
		open()
	}
	s := &Server{api: e.Group(c.Base + "/api")}
	for _, version := range []string{"/v1", "/v2"} {
		orders(s.api.Group(version).Use(auth))
	}
	e.Static("/img", "./img")
	return s
}
func (s *Server) routes() {
	s.api.GET("/health", health)
}
=== orders.go
package shop
import "github.com/gin-gonic/gin"
func orders(r gin.IRoutes) {
	r.GET("orders", list)
	r.Any("/orders/:id", show)
}
`,
    [
      'ALL /api/v1/orders/:id',
      'ALL /api/v2/orders/:id',
      'GET /api/health',
      'GET /api/v1/orders',
      'GET /api/v2/orders',
      'GET /img/*',
    ],
  ],
  [
    'Gorilla, with routes that several calls describe, and tables',
    `
=== routes.go
package shop
import "github.com/gorilla/mux"
type route struct {
	Method, Path string
	Handler http.HandlerFunc
}
func (r route) Methods() []string { return []string{r.Method, "OPTIONS"} }
func register(r *mux.Router) {
	r.HandleFunc("/years/{year:[0-9]{4}}", year).Methods("GET", "HEAD")
	api := r.PathPrefix("/api").Subrouter()
	api.
		Methods("PUT").
		Path("/orders").
		HandlerFunc(edit)
	for _, each := range []route{{"GET", "/shops", shops}, {Method: "POST", Path: "/shops", Handler: add}} {
		api.Methods(each.Methods()...).Path(each.Path).Handler(each.Handler)
	}
}
`,
    [
      'GET /api/shops',
      'GET /years/:year',
      'HEAD /years/:year',
      'OPTIONS /api/shops',
      'POST /api/shops',
      'PUT /api/orders',
    ],
  ],
  [
    'Echo, Fiber and the router of fasthttp, with an own router around one',
    `
=== echo.go
package shop
import "github.com/labstack/echo/v4"
type Own struct { *echo.Group }
func (o *Own) Sub(prefix string) *Own { return &Own{o.Group.Group(prefix)} }
func (o *Own) GET(path string, handler Handler) { o.Group.GET(path, chain(handler)) }
func start(e *echo.Echo) {
	admin := (&Own{e.Group("/admin")}).Sub("/users")
	admin.GET("/:id", user)
	e.Match([]string{"GET", "POST"}, "/login", login)
}
func user(c echo.Context) error { return nil }
=== fiber.go
package shop
import "github.com/gofiber/fiber/v2"
func fiberRoutes(app *fiber.App) {
	app.Add(fiber.MethodGet, "/items/:id<int>", item)
}
=== fasthttp.go
package shop
import "github.com/fasthttp/router"
func fastRoutes() {
	r := router.New()
	r.GET("/files/{path:*}", file)
}
`,
    ['GET /admin/users/:id', 'GET /files/*', 'GET /items/:id', 'GET /login', 'POST /login'],
  ],
  [
    'Macaron, with groups without a router of their own, and routes that share a path',
    `
=== routes.go
package shop
import "gopkg.in/macaron.v1"
func routes(m *macaron.Macaron) {
	m.Group("/shops", func() {
		m.Get("", shops)
		m.Group("", func() {
			m.Combo("/:shop([0-9]+)/orders", auth()).Get(list).
				Post(bind(Order{}), create)
		}, admin)
	})
	m.Route("/health", "GET,HEAD", health)
}
`,
    ['GET /health', 'GET /shops', 'GET /shops/:shop/orders', 'HEAD /health', 'POST /shops/:shop/orders'],
  ],
  [
    'Huma, go-zero and Beego',
    `
=== huma.go
package shop
import (
	"github.com/danielgtaylor/huma/v2"
	"github.com/danielgtaylor/huma/v2/adapters/humaecho"
	"github.com/labstack/echo/v4"
	"net/http"
)
var registrars []func(huma.API)
func init() { registrars = append(registrars, registerOrders) }
func registerOrders(api huma.API) {
	huma.Register(api, huma.Operation{Path: "/orders/{id}", Method: http.MethodGet}, show)
}
func Start(e *echo.Echo) {
	api := humaecho.NewWithGroup(e, e.Group("/v2"), config)
	for _, register := range registrars {
		register(api)
	}
}
=== zero.go
package shop
import "github.com/zeromicro/go-zero/rest"
func zero(server *rest.Server) {
	server.AddRoutes([]rest.Route{{Method: "POST", Path: "/carts", Handler: cart(ctx)}}, rest.WithPrefix("/v1"))
}
=== annotations.go
package shop
import "github.com/beego/beego/v2/server/web"
func init() {
	web.GlobalControllerRouter["shop:Shops"] = append(web.GlobalControllerRouter["shop:Shops"],
		web.ControllerComments{Method: "Close", Router: "/:id", AllowHTTPMethods: []string{"delete"}})
}
=== beego.go
package shop
import "github.com/beego/beego/v2/server/web"
func init() {
	web.Router("/login", &Auth{}, "get,post:Login;delete:Logout")
	web.AddNamespace(web.NewNamespace("/v3", web.NSNamespace("/tags", web.NSRouter("/:id", &Tags{}))))
	web.AddNamespace(web.NewNamespace("/v4", web.NSInclude(&Shops{})))
}
type Shops struct{ web.Controller }
`,
    [
      'ALL /v3/tags/:id',
      'DELETE /login',
      'DELETE /v4/:id',
      'GET /login',
      'GET /v2/orders/:id',
      'POST /login',
      'POST /v1/carts',
    ],
  ],
  [
    'Beego and GoFrame, with controllers whose methods or requests name the routes',
    `
=== beego.go
package shop
import "github.com/beego/beego/v2/server/web"
func main() {
	web.AutoRouter(&OrderController{})
	web.AddNamespace(web.NewNamespace("/v1", web.NSAutoPrefix("/all", &OrderController{})))
	web.Router("/tags", &TagController{})
}
type OrderController struct{ web.Controller }
func (c *OrderController) Prepare() {}
func (c *OrderController) ListAll() {}
type TagController struct{ web.Controller }
func (c *TagController) Post() {}
func (c *TagController) load() {}
=== goframe.go
package shop
import (
	"github.com/gogf/gf/v2/frame/g"
	"github.com/gogf/gf/v2/net/ghttp"
	"shop/api"
)
func start() {
	s := g.Server()
	s.BindHandler("POST:/login", login)
	s.Group("/v2", func(group *ghttp.RouterGroup) { group.Bind(NewUsers()) })
}
type Users struct{}
func NewUsers() *Users { return &Users{} }
func (u *Users) Show(ctx context.Context, req *api.ShowReq) (res *api.ShowRes, err error) { return }
func (u *Users) helper() {}
=== api/users.go
package api
type ShowReq struct {
	g.Meta \`path:"/users/{id}" method:"get" tags:"Users"\`
	Id int
}
`,
    ['ALL /order/listall', 'ALL /v1/all/order/listall', 'GET /v2/users/:id', 'POST /login', 'POST /tags'],
  ],
  [
    'A table whose rows choose the method, and functions that are given a router with other objects',
    `
=== main.go
package main
import (
	"github.com/gin-gonic/gin"
	"shop/api"
)
type Route struct {
	Method, Path string
	Handler gin.HandlerFunc
}
var table = []Route{{"GET", "/orders", list}, {"POST", "/carts", add}}
func main() {
	r := gin.New()
	for _, route := range table {
		switch route.Method {
		case "GET", "HEAD":
			r.GET(route.Path, route.Handler)
		default:
			r.POST(route.Path, route.Handler)
		}
	}
	api.Register(r, handlers, "/v1")
}
=== api/generated.go
package api
type GinRouter interface { GET(path string, handlers ...gin.HandlerFunc) gin.IRoutes }
func Register(router GinRouter, si Handlers, base string) { router.GET(base+"/tags", si.Tags) }
=== zero.go
package main
import "github.com/zeromicro/go-zero/rest"
func zero(server *rest.Server, ctx *svc.ServiceContext) {
	server.AddRoutes(rest.WithMiddlewares([]rest.Middleware{ctx.Auth}, []rest.Route{{Method: "PUT", Path: "/x", Handler: x(ctx)}}...))
}
=== others.go
package main
import (
	"github.com/go-fuego/fuego"
	"github.com/gofiber/fiber/v3"
	"github.com/kataras/iris/v12"
	"goji.io"
	"goji.io/pat"
)
func others() {
	server := fuego.NewServer()
	fuego.Get(fuego.Group(server, "/fuego"), "/", show, option.Summary("Shows it"))
	inner := fiber.New()
	inner.RouteChain("/chain").Get(show)
	fiber.New().Use("/fiber", inner)
	iris.New().HandleMany("GET POST", "/many", show)
	mux := goji.NewMux()
	mux.HandleFunc(pat.Delete("/goji"), show)
}
func show() {}
`,
    [
      'DELETE /goji',
      'GET /fiber/chain',
      'GET /fuego',
      'GET /many',
      'GET /orders',
      'GET /v1/tags',
      'POST /carts',
      'POST /many',
      'PUT /x',
    ],
  ],
  [
    'Iris, with controllers whose methods are named after routes, and settings in paths',
    `
=== main.go
package main
import (
	"shop/orders"
	"github.com/kataras/iris/v12"
	"github.com/kataras/iris/v12/mvc"
)
func main() {
	app := iris.New()
	shops := app.Party("/" + config.Load().ShopName)
	mvc.New(shops.Party("/orders")).HandleError(fail).Handle(orders.NewController())
	mvc.Configure(app.Party("/" + config.Load().BasePath + "/tags"), func(m *mvc.Application) {
		m.Party("/all").Handle(new(orders.Tags))
	})
}
=== orders/controller.go
package orders
type Controller struct{ service Service }
func NewController() *Controller { return &Controller{service: NewService()} }
func (c *Controller) Get() []Order { return c.service.All() }
func (c *Controller) PostSearchMetricBy(id string, query Query) error { return nil }
func (c *Controller) GetByLinesBy(id string, from, to int) error { return nil }
func (c *Controller) Getaway() {}
type Tags struct{}
func (t *Tags) AnyByWildcard(path string) {}
`,
    [
      'ALL /tags/all/:path',
      'GET /:ShopName/orders',
      'GET /:ShopName/orders/:id/lines/:from/:to',
      'POST /:ShopName/orders/search/metric/:id',
    ],
  ],
  [
    'go-restful, rata, and tables with a named type',
    `
=== restful.go
package shop
import "github.com/emicklei/go-restful/v3"
func services() {
	ws := new(restful.WebService)
	ws.Path("/api").Consumes(restful.MIME_JSON)
	ws.Route(ws.GET("/orders/{id}").To(show).Doc("Shows an order."))
}
=== rata.go
package shop
import "github.com/tedsuo/rata"
const Pay = "Pay"
var paths = rata.Routes([]rata.Route{
	{Path: "/orders/:id/pay", Method: "POST", Name: Pay},
})
func handler(auth Auth) (http.Handler, error) {
	return rata.NewRouter(paths, auth.Wrap(rata.Handlers{Pay: http.HandlerFunc(pay)}))
}
=== table.go
package shop
import "github.com/gorilla/mux"
type Path string
type Route struct {
	Name, Method string
	Path         Path
	Handler      http.HandlerFunc
}
type Routes []Route
const shops = Path("/shops")
var routes = Routes{
	Route{"Shops", "GET", shops, list},
	{"Shop", "GET", "/shops/{shop}", shop},
}
func NewRouter() *mux.Router {
	r := mux.NewRouter()
	for _, route := range routes {
		r.Methods(route.Method).Path(string(route.Path)).Handler(route.Handler)
	}
	return r
}
`,
    ['GET /api/orders/:id', 'GET /shops', 'GET /shops/:shop', 'POST /orders/:id/pay'],
  ],
  [
    'tables that several types return, maps with a named type, and go-json-rest',
    `
=== server.go
package shop
import (
	"github.com/gin-gonic/gin"
	"github.com/gorilla/mux"
)
type Controller interface { Routes() []Route }
type Route struct {
	Method, Path string
	Handler http.HandlerFunc
	Aliases []string
}
func NewHandler(controllers ...Controller) http.Handler {
	router := mux.NewRouter()
	for _, controller := range controllers {
		for _, route := range controller.Routes() {
			router.HandleFunc("/api"+route.Path, route.Handler).Methods(route.Method)
		}
	}
	return router
}
type Named map[string]Route
var users = Named{
	"Users": Route{Method: "GET", Path: "/users", Handler: listUsers, Aliases: []string{"all"}},
	"NewUser": Route{Method: "POST", Path: "/users", Handler: addUser},
}
func Start(group *gin.RouterGroup) {
	for _, route := range users {
		group.Handle(route.Method, route.Path, route.Handler)
		for _, alias := range route.Aliases {
			group.Handle(route.Method, "/users/"+alias, route.Handler)
		}
	}
}
=== orders/orders.go
package orders
type Orders struct{}
func (o *Orders) Routes() []shop.Route {
	return []shop.Route{{Method: "GET", Path: "/orders", Handler: o.list}}
}
=== tags/tags.go
package tags
type Tags struct{}
func (t *Tags) Routes() []shop.Route {
	return []shop.Route{{Method: "PUT", Path: "/tags", Handler: t.set}}
}
=== status/status.go
package status
import "github.com/ant0ine/go-json-rest/rest"
func (s *Status) Routes() []*rest.Route {
	return []*rest.Route{rest.Get("/status", s.show)}
}
`,
    ['GET /api/orders', 'GET /status', 'GET /users', 'GET /users/all', 'POST /users', 'PUT /api/tags'],
  ],
  [
    'gRPC gateways, which match the whole path wherever they are mounted',
    `
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"github.com/grpc-ecosystem/grpc-gateway/v2/runtime"
	"shop/api"
)
func main() {
	r := chi.NewRouter()
	gateway := runtime.NewServeMux()
	api.RegisterOrdersHandlerClient(ctx, gateway, client)
	r.Mount("/api/v1", gateway)
	r.Get("/events", rewritten(gateway))
}
func rewritten(next http.Handler) http.HandlerFunc {
	return func(w http.ResponseWriter, r *http.Request) { next.ServeHTTP(w, r) }
}
=== api/orders.pb.gw.go
package api
import "github.com/grpc-ecosystem/grpc-gateway/v2/runtime"
func RegisterOrdersHandlerServer(ctx context.Context, mux *runtime.ServeMux, server OrdersServer) error {
	mux.Handle("POST", pattern_Orders_Pay_0, func(w http.ResponseWriter, req *http.Request, params map[string]string) {})
	return nil
}
func RegisterOrdersHandlerClient(ctx context.Context, mux *runtime.ServeMux, client OrdersClient) error {
	mux.Handle("POST", pattern_Orders_Pay_0, func(w http.ResponseWriter, req *http.Request, params map[string]string) {})
	return nil
}
var (
	pattern_Orders_Pay_0 = runtime.MustPattern(runtime.NewPattern(1, []int{2, 0, 2, 1, 2, 2, 1, 0, 4, 2, 5, 3}, []string{"api", "v1", "orders", "name"}, "pay"))
)
`,
    ['GET /events', 'POST /api/v1/orders/:name:pay'],
  ],
  [
    'an own router behind an interface',
    `
=== main.go
package main
import "shop/core"
type server struct { mux core.Mux }
func start() {
	s := new(server)
	s.mux = core.New()
	routes(s)
}
func routes(s *server) {
	s.mux.Group("/shops").GET("/:id", shop)
	s.mux.Group("/tags").GET("/:id", tag)
}
=== core/core.go
package core
import "github.com/gin-gonic/gin"
type Group interface {
	Group(path string) Group
	GET(path string, handler Handler)
}
type Mux interface {
	http.Handler
	Group(path string) Group
}
type group struct { inner *gin.RouterGroup }
func (g *group) Group(path string) Group { return &group{inner: g.inner.Group(path)} }
func (g *group) GET(path string, handler Handler) { g.inner.GET(path, wrap(handler)) }
type mux struct { engine *gin.Engine }
func New() Mux { return &mux{engine: gin.New()} }
func (m *mux) ServeHTTP(w http.ResponseWriter, r *http.Request) { m.engine.ServeHTTP(w, r) }
func (m *mux) Group(path string) Group { return &group{inner: m.engine.Group(path)} }
`,
    ['GET /shops/:id', 'GET /tags/:id'],
  ],
  [
    'generated servers, which get their address from the application or a specification',
    `
=== main.go
package main
import "shop/api"
func main() {
	r := chi.NewRouter()
	api.HandlerFromMuxWithBaseURL(server{}, r, "/v1")
}
=== api/api.gen.go
package api
import "github.com/go-chi/chi/v5"
func HandlerFromMux(si ServerInterface, r chi.Router) http.Handler {
	return HandlerWithOptions(si, ChiServerOptions{BaseRouter: r})
}
func HandlerFromMuxWithBaseURL(si ServerInterface, r chi.Router, baseURL string) http.Handler {
	return HandlerWithOptions(si, ChiServerOptions{BaseURL: baseURL, BaseRouter: r})
}
func HandlerWithOptions(si ServerInterface, options ChiServerOptions) http.Handler {
	r := options.BaseRouter
	if r == nil {
		r = chi.NewRouter()
	}
	wrapper := ServerInterfaceWrapper{Handler: si}
	r.Group(func(r chi.Router) {
		r.Get(options.BaseURL+"/orders", wrapper.List)
	})
	return r
}
=== restapi/embedded_spec.go
package restapi
var SwaggerJSON json.RawMessage
func init() {
	SwaggerJSON = json.RawMessage([]byte(\`{
  "basePath": "/v2",
\`))
}
=== restapi/operations/shop_api.go
package operations
func (o *ShopAPI) initHandlerCache() {
	if o.handlers["GET"] == nil {
		o.handlers["GET"] = make(map[string]http.Handler)
	}
	o.handlers["GET"]["/carts/{id}"] = carts.NewShow(o.context, o.ShowHandler)
}
`,
    ['GET /v1/orders', 'GET /v2/carts/:id'],
  ],
  [
    'own dispatchers',
    `
=== table.go
package shop
import "net/http"
type Orders struct {}
func (o *Orders) RegisterRoutes() map[string]http.HandlerFunc {
	routes := make(map[string]http.HandlerFunc)
	routes["/orders"] = o.wrap(o.List)
	return routes
}
func (o *Orders) wrap(handler http.HandlerFunc) http.HandlerFunc { return handler }
func (o *Orders) List(w http.ResponseWriter, r *http.Request) {}
func (o *Orders) Handler() []Route {
	return []Route{NewRoute("/carts", http.MethodPost, o.List).Log()}
}
func NewRoute(path, method string, callback http.HandlerFunc) Route { return Route{path: path} }
=== dispatcher.go
package shop
import (
	"github.com/gorilla/mux"
	"net/http"
)
type Dispatcher struct { tags *Tags }
type Tags struct { *mux.Router }
func NewTags() *Tags {
	t := &Tags{Router: mux.NewRouter()}
	t.Handle("/tags", guard(list)).Methods(http.MethodGet)
	return t
}
func (d *Dispatcher) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	switch {
	case strings.HasPrefix(r.URL.Path, "/api"):
		http.StripPrefix("/api", d.tags).ServeHTTP(w, r)
	}
}
=== client.go
package shop
import "net/http"
func (c *Client) orders() {
	c.request(http.MethodGet, "/remote", func(r *resty.Request) { r.SetBody(1) })
	c.request("/remote", http.MethodPost, c.body)
}
func (c *Client) request(method, path string, change func(r *resty.Request)) {}
`,
    ['ALL /orders', 'GET /api/tags', 'POST /carts'],
  ],
  [
    'packages that register them before the server adds them in a loop',
    `
=== web/server.go
package web
import (
	"net/http"
	"github.com/go-chi/chi/v5"
)
var routes []*route
func Add(method, pattern string, handler http.HandlerFunc) {
	routes = append(routes, &route{method: method, pattern: pattern, handler: handler})
}
func NewServer() *http.Server {
	r := chi.NewRouter()
	for _, route := range routes {
		r.Method(route.method, "/api"+route.pattern, logged(route.handler))
	}
	return &http.Server{Handler: r}
}
=== orders/orders.go
package orders
import (
	"net/http"
	"shop/web"
)
func init() {
	web.Add(http.MethodPost, "/orders", list)
}
`,
    ['POST /api/orders'],
  ],
  [
    'parts that settings turn on, loops over unknown lists, generic functions, and a router that a handler creates',
    `
=== main.go
package main
import (
	"fmt"
	"github.com/go-chi/chi/v5"
	"shop/paths"
)
var (
	WithShops = false
	api       *chi.Mux
)
const isOld = false
func main() {
	r := chi.NewRouter()
	api = r.Group(config.Extend(paths.Base))
	if WithShops {
		api.Get("/shops", list)
	}
	if isOld {
		api.Get("/old", list)
	}
	for id := range config.Stations() {
		api.Get(fmt.Sprintf("/stations/%d", id+1), list)
	}
	crud[Order](api, "/orders")
	api.Post("/upgrade", upgrade)
	addQueries(r, paths.Load())
}
func addQueries(r chi.Router, settings *paths.Settings) {
	r.Get(settings.Path+"/all", list)
}
func crud[T any](r chi.Router, path string) {
	r.Get(path, list)
}
func upgrade(w http.ResponseWriter, r *http.Request) {
	inner := chi.NewRouter()
	inner.Get("/whoami", list)
}
=== paths/paths.go
package paths
const Base = "/api"
func Load() *Settings {
	settings := &Settings{}
	defaults.Set(settings)
	return settings
}
type Settings struct {
	Port int
	Path string \`default:"/queries" yaml:"path"\`
}
`,
    [
      'GET /api/orders',
      'GET /api/shops',
      'GET /api/stations/:id',
      'GET /queries/all',
      'GET /whoami',
      'POST /api/upgrade',
    ],
  ],
  [
    'generated servers, which create a router unless they get one',
    `
=== api/api.gen.go
package api
import "github.com/go-chi/chi/v5"
type Options struct {
	BaseURL    string
	BaseRouter chi.Router
}
func Handler() http.Handler {
	return HandlerWithOptions(Options{})
}
func HandlerWithOptions(options Options) http.Handler {
	r := options.BaseRouter
	if r == nil {
		r = chi.NewRouter()
	}
	r.Group(func(r chi.Router) {
		r.Get(options.BaseURL+"/orders", list)
	})
	return r
}
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/api"
)
func main() {
	r := chi.NewRouter()
	r.Mount("/v1", api.Handler())
	r.Route("/v2", func(r chi.Router) {
		api.HandlerWithOptions(api.Options{BaseRouter: r})
	})
}
`,
    ['GET /v1/orders', 'GET /v2/orders'],
  ],
  [
    'code that is still being written',
    `
=== main.go
package main
import "github.com/gin-gonic/gin"
func main() {
	api := gin.New().Group("/api")
	api.
	api.GET("/orders", list)
	api.
		GET("/orders/:id", show)
	if api.
	api.POST("/orders", create)
	switch api.
	api.DELETE("/orders/:id", remove)
}
`,
    ['DELETE /api/orders/:id', 'GET /api/orders', 'GET /api/orders/:id', 'POST /api/orders'],
  ],
  [
    'wrappers around ServeMux, which get the path, the handler and the methods, and injected ones',
    `
=== main.go
package main
import "shop/orders"
func main() {
	router := newApp()
	(&orders.Orders{}).Register(router)
	http.ListenAndServe(":80", router)
}
=== wire.go
//go:build wireinject
package main
func newApp() *routing.AdminRouter {
	panic(wire.Build(routing.NewAdmin))
}
=== wire_gen.go
//go:build !wireinject
package main
import "shop/routing"
func newApp() *routing.AdminRouter {
	return routing.NewAdmin()
}
=== routing/router.go
package routing
import "net/http"
type router struct {
	mux    *http.ServeMux
	prefix string
}
type AdminRouter struct{ router }
func NewAdmin() *AdminRouter {
	r := &AdminRouter{router: router{mux: http.NewServeMux()}}
	r.prefix = "/admin"
	return r
}
func (r *router) GET(route string, handler http.HandlerFunc) {
	r.handle(http.MethodGet, route, handler)
}
func (r *router) Only(route string, handler http.HandlerFunc, methods ...string) {
	r.mux.Handle(r.prefix+route, http.HandlerFunc(func(w http.ResponseWriter, req *http.Request) {
		if slices.Contains(methods, req.Method) { handler(w, req) }
	}))
}
func (r *router) handle(method, route string, handler http.Handler) {
	r.mux.Handle(method+" "+r.prefix+route, handler)
}
=== orders/orders.go
package orders
import "shop/routing"
type Orders struct{}
func (o *Orders) Register(admin *routing.AdminRouter) {
	admin.GET("/orders", logged(o))
	admin.Only("/tags", logged(o), "GET", "POST")
}
func logged(o *Orders) http.HandlerFunc {
	return func(w http.ResponseWriter, r *http.Request) {}
}
`,
    ['GET /admin/orders', 'GET /admin/tags', 'POST /admin/tags'],
  ],
  [
    'a map whose keys are the JSON of structs',
    `
=== server/main.go
package main
import "shop/routing"
func main() {
	routing.Register(&orders.Handler{})
	mux := http.NewServeMux()
	mux.Handle("/", routing.Build("/api/"))
}
=== routing/routes.go
package routing
import "shop/orders"
func Register(orders *orders.Handler) {
	AddPrivate("orders/{id}", []string{"GET", "PUT"}, orders.Show)
	Add("/", "health", []string{"GET"}, orders.Health)
}
=== routing/container.go
package routing
import (
	"encoding/json"
	"github.com/gorilla/mux"
)
type definition struct {
	Prefix, Path string
	Methods      []string
}
type table map[string]http.HandlerFunc
var routes = make(table)
func AddPrivate(path string, methods []string, handler http.HandlerFunc) {
	Add("/api/", path, methods, handler)
}
func Add(prefix, path string, methods []string, handler http.HandlerFunc) {
	key, err := json.Marshal(definition{Prefix: prefix, Path: path, Methods: methods})
	if err != nil {
		return
	}
	routes[string(key)] = handler
}
func Build(prefix string) *mux.Router {
	router := mux.NewRouter()
	for key, handler := range routes {
		var found definition
		if err := json.Unmarshal([]byte(key), &found); err == nil && found.Prefix == prefix {
			router.HandleFunc(found.Prefix+found.Path, handler).Methods(found.Methods...)
		}
	}
	return router
}
`,
    ['GET /api/orders/:id', 'PUT /api/orders/:id'],
  ],
  [
    'Revel and Buffalo, with the methods of controllers, and tables with a method that returns paths',
    `
=== app/controllers/orders.go
package controllers
import "github.com/revel/revel"
type Orders struct { *revel.Controller }
func (c Orders) Index() revel.Result { return c.Render() }
func (c Orders) Show(id int) revel.Result { return c.Render() }
=== conf/routes
# Routes
module:testrunner
GET     /orders                 Orders.Index
*       /orders/:id             Orders.Show
GET     /public/*filepath       Static.Serve("public")
=== main.go
package main
import (
	"net/http"
	"github.com/gobuffalo/buffalo"
)
type Route struct {
	Method, Path string
	Handler      http.HandlerFunc
}
type Base struct { prefix string }
func (b Base) Path(name string) string { return b.prefix + name }
type Stock struct { Base }
func (s *Stock) Routes() []Route {
	return []Route{{http.MethodGet, s.Path("/stock"), s.left}}
}
func main() {
	mux := http.NewServeMux()
	for _, r := range (&Stock{Base{"/v1"}}).Routes() {
		mux.HandleFunc(r.Method+" "+r.Path, r.Handler)
	}
	app := buffalo.New(buffalo.Options{})
	app.Resource("/items", ItemsResource{})
	user, err := store.Users.Get("", false, id)
}
type ItemsResource struct { buffalo.Resource }
func (v ItemsResource) List(c buffalo.Context) error { return nil }
func (v ItemsResource) Edit(c buffalo.Context) error { return nil }
func (v ItemsResource) Destroy(c buffalo.Context) error { return nil }
`,
    [
      'ALL /orders/:id',
      'DELETE /items/:item_id',
      'GET /items',
      'GET /items/:item_id/edit',
      'GET /orders',
      'GET /v1/stock',
    ],
  ],
  [
    'grpc-gateway, whose generated code is missing',
    `
=== proto/shop.proto
syntax = "proto3";
service OrderService {
  // Lists orders.
  rpc List(ListRequest) returns (ListResponse) {
    option (google.api.http) = { get: "/v1/{parent=shops/*}/orders" };
  }
  rpc Place(Order) returns (Order) {
    option (google.api.http) = {
      post: "/v1/orders"
      body: "*"
      additional_bindings { put: "/v1/orders/{id}" }
    };
  }
  rpc Internal(Order) returns (Order);
}
service UserService {
  rpc List(ListRequest) returns (ListResponse) { option (google.api.http) = { get: "/v1/users" }; }
}
=== server/orders.go
package server
type OrderServer struct {}
func (s *OrderServer) List(ctx context.Context, r *pb.ListRequest) (*pb.ListResponse, error) { return nil, nil }
func (s *OrderServer) Place(ctx context.Context, r *pb.Order) (*pb.Order, error) { return nil, nil }
type UserServer struct {}
func (s *UserServer) List(ctx context.Context, r *pb.ListRequest) (*pb.ListResponse, error) { return nil, nil }
`,
    ['GET /v1/shops/:parent/orders', 'GET /v1/users', 'POST /v1/orders', 'PUT /v1/orders/:id'],
  ],
  [
    'objects that handle their own path, with a field for each HTTP method',
    `
=== main.go
package main
import (
	"net/http"
	"github.com/gorilla/mux"
)
type Command struct {
	Path string
	GET  Respond
	POST Respond
}
func (c *Command) ServeHTTP(w http.ResponseWriter, r *http.Request) {
	if r.Method == "GET" { c.GET(w, r) }
}
var ordersCmd = &Command{
	Path: "/orders",
	GET:  list,
	POST: place,
}
var api = []*Command{ordersCmd, {Path: "/users", GET: users}}
func list(w http.ResponseWriter, r *http.Request) {}
func place(w http.ResponseWriter, r *http.Request) {}
func users(w http.ResponseWriter, r *http.Request) {}
func main() {
	router := mux.NewRouter()
	for _, c := range api {
		router.Handle(c.Path, c)
	}
	http.ListenAndServe(":80", router)
}
`,
    ['GET /orders', 'GET /users', 'POST /orders'],
  ],
])('finds the routes of %s', (_, program, routes) => {
  // Turns each route into "METHOD /path", such as "GET /shops/:id". A field may start with a slash
  // and a part between two bars; the expression cuts that off, so "/|x|/orders" is compared as
  // "/orders", and a field without it stays as it is. Only this test does so, while the others
  // compare the field unchanged. The expected paths share one notation whatever the router: {id},
  // {shop:[0-9]+} and :id<int> all appear as a name after a colon, {rest...} as *, and a closing
  // slash is gone.
  const found = routesOf(program).map(({ root, field }) => `${root} ${field.replace(/^\/\|[^|]*\|/, '')}`)
  // The Set merges routes that are found more than once. In the row on gRPC gateways, two
  // functions register the same pattern, yet POST /api/v1/orders/:name:pay is expected a single
  // time. A repeated find therefore doesn't fail here, but a lacking or additional route does,
  // since toEqual compares whole lists. The sort goes by character code and makes the order of
  // discovery irrelevant, so a new row must list its routes in that order: "GET /x" comes before
  // "GET/POST /a", because a space sorts before a slash, and "/:id" comes before "/all", because a
  // colon sorts before letters.
  expect([...new Set(found)].sort()).toEqual(routes)
})

// Covers two ways in which a registering call doesn't show its path. http.Handle gets a single
// argument, NewGreeter(service), whose two results fill both parameters, so the path has to come
// from the return statement of that function. server.Add gets an object through the Endpoint
// interface, so endpoint.Method() and endpoint.Path() have to be followed to the methods of
// Status: "GET" + " " + "/status" gives the pattern "GET /status", which then splits into the root
// GET and the field /status.
test('finds routes that objects and generated functions describe', () => {
  const routes = routesOf(`
=== main.go
package main
import (
	"net/http"
	"shop/endpoints"
	"shop/server"
)
func main() {
	http.Handle(endpoints.NewGreeter(service))
	server.Add(&endpoints.Status{})
}
=== endpoints/endpoints.go
package endpoints
type Status struct {}
func (s *Status) Method() string { return "GET" }
func (s *Status) Path() string { return "/status" }
func NewGreeter(service Service) (string, http.Handler) {
	return "/greet.v1.Greeter/", http.HandlerFunc(func(w http.ResponseWriter, r *http.Request) {})
}
=== server/server.go
package server
import "net/http"
type Endpoint interface {
	Method() string
	Path() string
}
func Add(endpoint Endpoint) {
	http.HandleFunc(endpoint.Method()+" "+endpoint.Path(), func(w http.ResponseWriter, r *http.Request) {})
}
`)
  // The file shows where a route is placed: at the call that reaches net/http. For the greeter
  // that is main.go, though its path is written in endpoints/endpoints.go. For the status it is
  // server/server.go, though main.go passes the object in. The greeter's pattern names no method,
  // hence ALL, and loses its closing slash. The rows are arrays, which sort() compares as joined
  // text, so "ALL,..." precedes "GET,...". Nothing removes repeats here, so finding a route twice
  // would fail this test.
  expect(routes.map(({ root, field, file }) => [root, field, file]).sort()).toEqual([
    ['ALL', '/greet.v1.Greeter', 'main.go'],
    ['GET', '/status', 'server/server.go'],
  ])
})

// The only call on the mux sits in the helper handle, where path, method and handler are mere
// parameters and the handler is wrapped twice. The method isn't part of the pattern there; it only
// goes to allow, which the program doesn't declare. The useful place for the route is the call in
// routes, since that one names a.list and gives both "/orders" and http.MethodGet. The test holds
// the search to that choice.
test('connects a route with the call that names its handler', () => {
  const routes = routesOf(`
=== api.go
package shop
import "net/http"
type API struct { mux *http.ServeMux }
func (a *API) handle(method, path string, handler http.HandlerFunc) {
	a.mux.Handle(path, a.guard(allow(method, handler)))
}
func (a *API) routes() {
	a.handle(http.MethodGet, "/orders", a.list)
}
func (a *API) list(w http.ResponseWriter, r *http.Request) {}
`)
  // One exact entry is expected, so the inner a.mux.Handle must not appear as a second route. The
  // text proves that code.from and code.to enclose the whole outer call, from its receiver to the
  // closing parenthesis. The handler is given by its bare name, list, without the receiver a. The
  // ?. lets a route without a handler show up as undefined in the comparison, which reads better
  // in a failure than an exception from this line.
  expect(routes.map(({ root, field, text, handledBy }) => [root, field, text, handledBy?.code.name])).toEqual([
    ['GET', '/orders', 'a.handle(http.MethodGet, "/orders", a.list)', 'list'],
  ])
})

// Here the handler, orders.List(), isn't declared in the program, whereas the middleware guard is,
// and it is named in the variable guards just above the route. A search for the call that names a
// handler could take guard for it and move the route to code around the r.Get call. The test pins
// down that a declared function in a nearby variable doesn't draw the route away from its own
// call.
test('connects a route with its own call if a variable around it has the middleware', () => {
  const routes = routesOf(`
=== main.go
package main
import "github.com/go-chi/chi/v5"
func main() {
	r := chi.NewRouter()
	r.Route("/api", func(r chi.Router) {
		guards := []Middleware{guard}
		r.Get("/orders", chain.Wrap(orders.List(), guards...))
	})
}
func guard(next Handler) Handler { return next }
`)
  // The two values come from different places: the field joins the "/api" of the surrounding
  // r.Route with the "/orders" of the inner call, while the text covers just the inner call,
  // without the tabs before it, the guards line or the outer closure. As the list is compared
  // whole, r.Route must not add an entry of its own. The root isn't compared here.
  expect(routes.map(({ field, text }) => [field, text])).toEqual([
    ['/api/orders', 'r.Get("/orders", chain.Wrap(orders.List(), guards...))'],
  ])
})

// Such code would else take minutes, fill the memory or exceed the stack.
test.each<readonly [string, string]>([
  ...[
    '(',
    '[',
    '{',
    '!',
    'a.',
    'a + ',
    'a().',
    'a(',
    'func() {',
    'if a {\n',
    'else if a {\n}',
    '[]',
    'struct { a ',
    '{"GET", "/a", b},\n',
    '`',
    '/*',
    'r.Group("/a").',
    'r = r.Group("/a")\n',
    'r.GET("/a", b)\n',
    'case a:\n',
  ].map((piece) => [piece, piece.repeat(300_000 / piece.length)] as const),
  ['functions that call themselves', 'add(r)\nadd(r)\nadd(r)\n'],
  ['a text that grows', `path := "/a"\n${'path = path + path\n'.repeat(60)}r.GET(path, b)\n`],
  [
    'a list that is added to itself',
    `all := []string{"/a"}\n${'all = append(all, all...)\n'.repeat(60)}r.GET(all[0], b)\n`,
  ],
  [
    'routers within each other',
    `b := gin.New()\n${'c := gin.New()\nb.Mount("/a", c)\nb.Mount("/b", c)\nb = c\n'.repeat(60)}b.GET("/c", b)\n`,
  ],
])('quickly reads hostile code: %s', (_, code) => {
  // The repeated pieces come to about 300,000 characters each: 300,000 times "(", 75,000 times "a
  // + ", and repeat() drops the fraction where the length doesn't divide evenly. The other rows
  // are short but explode when followed literally: sixty doublings of "/a" would give a text of
  // 2^61 characters, and sixty routers mounted at two paths each give 2^60 paths. The code goes
  // into the body of add in other.go, so an unclosed bracket, backtick or comment swallows the end
  // of that file but can't touch main.go. No assertion measures time, so slowness has to show
  // through the runner's own timeout.
  const routes = routesOf(`
=== main.go
package main
import "github.com/gin-gonic/gin"
func main() {
	r := gin.New()
	r.GET("/orders", list)
}
=== other.go
package main
import "github.com/gin-gonic/gin"
func add(r *gin.Engine) {
	r.GET("/other", list)
	${code}
}
`)
  // Only the route of main.go is required, which shows that the search came to an end without
  // throwing and that one unreadable file doesn't cost the routes of another. What other.go yields
  // is left open on purpose of the check: /other may or may not be found, and a row such as
  // r.GET("/a", b), repeated 20,000 times, may add routes of its own. Hence toContain rather than
  // an exact list, so limits on depth, length or number of steps can change without touching these
  // rows.
  expect(routes.map(({ field }) => field)).toContain('/orders')
})
