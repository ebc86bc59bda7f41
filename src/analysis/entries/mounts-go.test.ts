import { expect, test } from 'vitest'
import { routesOf } from '../../../test/support/routes.ts'
import { scratchHome } from '../../../test/support/scratch.ts'

scratchHome()

test.each([
  [
    'Go, with several functions in a file that take a router',
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/gin-gonic/gin"
	"shop/orders"
)
func main() {
	r := gin.Default()
	v1 := r.Group("/v1")
	orders.Open(v1.Group("/open"))
	orders.Register(auth, v1.Group("/orders"))
}
=== orders/routes.go
package orders
import (
	"github.com/gin-gonic/gin"
	"shop/orders/items"
)
func Open(r *gin.RouterGroup) {
	r.GET("/", list)
}
func Register(auth gin.HandlerFunc, r *gin.RouterGroup) {
	r.GET("/", list)
	items.Register(r)
}
func Health(r *gin.Engine) {
	r.GET("/health", check)
}
=== orders/items/routes.go
package items
import "github.com/gin-gonic/gin"
func Register(r *gin.RouterGroup) {
	r.GET("/items", list)
}
`,
    ['GET /health', 'GET /v1/open', 'GET /v1/orders', 'GET /v1/orders/items'],
  ],
  [
    'Go, with functions of a file that return routers of different packages',
    `
=== go.mod
module shop
=== main.go
package main
import "github.com/go-chi/chi/v5"
func main() {
	r := chi.NewRouter()
	r.Mount("/orders", CreateOrders())
	r.Mount("/shops", CreateShops())
}
=== wire.go
package main
import (
	"shop/orders"
	"shop/shops"
)
func CreateOrders() *orders.Router {
	router := orders.New(open())
	return router
}
func CreateShops() *shops.Router {
	router := shops.New(open())
	return router
}
=== orders/api.go
package orders
import "github.com/go-chi/chi/v5"
import "net/http"
type Router struct {}
func New(db DB) *Router {
	r := &Router{}
	r.Handler = r.routes()
	return r
}
func (o *Router) routes() http.Handler {
	r := chi.NewRouter()
	r.Get("/open", list)
	return r
}
=== shops/api.go
package shops
import "github.com/go-chi/chi/v5"
func New(db DB) *Router {
	r := chi.NewRouter()
	r.Get("/near", list)
	return r
}
`,
    ['GET /orders/open', 'GET /shops/near'],
  ],
  [
    'Go, with types that each add their routes in a loop',
    `
=== go.mod
module shop
=== main.go
package main
import "github.com/gin-gonic/gin"
import "shop/routers"
func main() {
	r := gin.Default()
	api := r.Group("/api")
	for _, each := range routers.All {
		each.Register(api)
	}
}
=== routers/orders.go
package routers
import "github.com/gin-gonic/gin"
type Orders struct {}
func (o Orders) Register(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
=== routers/shops.go
package routers
import "github.com/gin-gonic/gin"
type Shops struct {}
func (s *Shops) Register(r *gin.RouterGroup) {
	r.Group("/shops").
		GET("/", list).
		POST("/", add)
}
`,
    ['GET /api/orders', 'GET /api/shops', 'POST /api/shops'],
  ],
  [
    'Go, with listed functions that a loop calls with the router, and one that is given after a struct',
    `
=== go.mod
module shop
=== main.go
package main
import "github.com/gin-gonic/gin"
import "shop/routers"
var admin = map[string]func(*gin.RouterGroup){
	"users": users,
}
func main() {
	r := gin.Default()
	for _, add := range admin {
		add(r.Group("/admin"))
	}
	routers.Start(r)
	api := r.Group("/api")
	carts := NewCarts(Config{
		Limit: 10,
	}, api)
	carts.Setup()
}
=== users.go
package main
import "github.com/gin-gonic/gin"
func users(r *gin.RouterGroup) {
	r.GET("/users", list)
}
=== carts.go
package main
import "github.com/gin-gonic/gin"
type Carts struct {
	config Config
	r *gin.RouterGroup
}
func NewCarts(config Config, r *gin.RouterGroup) *Carts {
	return &Carts{config, r}
}
func (c *Carts) Setup() {
	c.r.GET("/carts", list)
}
=== routers/routers.go
package routers
import "github.com/gin-gonic/gin"
var setups = make([]func(*gin.RouterGroup), 0)
func Start(r *gin.Engine) {
	v1 := r.Group("/v1")
	for _, setup := range setups {
		setup(v1)
	}
}
=== routers/orders.go
package routers
import "github.com/gin-gonic/gin"
func init() {
	setups = append(setups, orders)
}
func orders(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
`,
    ['GET /admin/users', 'GET /api/carts', 'GET /v1/orders'],
  ],
  [
    'Go, with a Huma API that a function creates on a group, and registered functions that get it',
    `
=== go.mod
module shop
=== main.go
package main
import "shop/routes"
import "github.com/labstack/echo/v4"
func main() {
	e := echo.New()
	serve(e, e.Group("/api/v2"))
}
func serve(e *echo.Echo, group *echo.Group) {
	api := routes.NewAPI(e, group)
	routes.Start(api)
}
=== routes/api.go
package routes
import "github.com/danielgtaylor/huma/v2/adapters/humaecho"
import "github.com/labstack/echo/v4"
import "github.com/danielgtaylor/huma/v2"
func NewAPI(e *echo.Echo, group *echo.Group) huma.API {
	return humaecho.NewWithGroup(e, group, config)
}
var all []func(huma.API)
func Add(register func(huma.API)) {
	all = append(all, register)
}
func Start(api huma.API) {
	for _, register := range all {
		register(api)
	}
}
=== routes/orders.go
package routes
import "net/http"
import "github.com/danielgtaylor/huma/v2"
func init() { Add(RegisterOrders) }
func RegisterOrders(api huma.API) {
	Register(api, huma.Operation{Method: http.MethodGet, Path: "/orders"}, list)
	addExport[Order](api, "orders")
}
func Register(api huma.API, operation huma.Operation, handler any) {
	huma.Register(api, operation, handler)
}
func addExport[T any](api huma.API, name string) {
	Register(api, huma.Operation{Method: http.MethodPost, Path: "/export/" + name}, export)
}
`,
    ['GET /api/v2/orders', 'POST /api/v2/export/orders'],
  ],
  [
    'Go, with functions that get the router as values, as closures or through a struct',
    `
=== go.mod
module shop
=== main.go
package main
import "shop/orders"
import "github.com/gin-gonic/gin"
import "net/http"
type Routers struct {
	API *gin.RouterGroup
}
func main() {
	serve(orders.Routes)
	http.Handle("/old/", orders.Old(db))
}
func serve(all ...func(*gin.RouterGroup)) {
	r := gin.Default()
	api := group(r)
	api.GET("/health", health)
	for _, add := range all {
		add(r.Group("/v1"))
	}
	shops := func(g *gin.RouterGroup) {
		g.GET("/shops", list)
	}
	shops(r.Group("/all"))
	users(Routers{API: r.Group("/v2")})
}
func group(r *gin.Engine) *gin.RouterGroup {
	return r.Group("/api")
}
func users(all Routers) {
	all.API.GET("/users", list)
}
=== carts.go
package main
import "github.com/gin-gonic/gin"
type Server struct { all Routers }
func (s *Server) carts() {
	s.all.API.GET("/carts", list)
}
=== orders/orders.go
package orders
import "net/http"
import "github.com/gin-gonic/gin"
func Routes(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
func Old(db DB) http.Handler {
	mux := http.NewServeMux()
	mux.HandleFunc("GET /old/orders", list)
	return mux
}
`,
    ['GET /all/shops', 'GET /api/health', 'GET /old/orders', 'GET /v1/orders', 'GET /v2/carts', 'GET /v2/users'],
  ],
  [
    'Go, with methods that take a path, also if nobody calls them',
    `
=== go.mod
module shop
=== main.go
package main
import "github.com/julienschmidt/httprouter"
type builder struct { *httprouter.Router }
func main() {
	api := &builder{Router: httprouter.New()}
	api.registerOrders("/v1/orders")
}
=== builder.go
package main
import "net/http"
func list(w http.ResponseWriter, r *http.Request) {}
func (b *builder) registerOrders(path string) {
	b.HandlerFunc(http.MethodGet, path, list)
}
func (b *builder) registerShops(path string) {
	b.HandlerFunc(http.MethodGet, path, list)
}
`,
    ['GET /v1/orders'],
  ],
  [
    'Go, with methods of several types that take a router',
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/shops"
)
func main() {
	r := chi.NewRouter()
	r.Route("/orders", newOrderHandler(db, log).Routes)
	r.Route("/shops", shops.NewHandler(db).Routes)
	r.Route("/v1", func(r chi.Router) {
		modules.usersHandler.Routes(r)
	})
	r.Get(cartsPath, carts)
}
=== orders.go
package main
import "github.com/go-chi/chi/v5"
type orderHandler struct {}
func newOrderHandler(db DB, log Log) orderHandler { return orderHandler{} }
func (h orderHandler) Routes(r chi.Router) {
	r.Get("/", h.list)
}
=== paths.go
package main
import "path"
func setPaths(base string) {
	cartsPath = path.Join(base, "carts")
}
=== shops/handler.go
package shops
import "github.com/go-chi/chi/v5"
type Handler struct {}
func NewHandler(db DB) Handler { return Handler{} }
func (h Handler) Routes(r chi.Router) {
	r.Get("/", h.list)
}
=== users/handler.go
package users
import "github.com/go-chi/chi/v5"
type Handler struct {}
func (h *Handler) Routes(r chi.Router) {
	r.Get("/users", h.list)
}
`,
    ['GET /carts', 'GET /orders', 'GET /shops', 'GET /v1/users'],
  ],
  [
    'Go, with a handler that another package creates, behind middleware',
    `
=== go.mod
module shop
=== main.go
package main

import (
	"net/http"
	"shop/orders"
)

func main() {
	mux := http.NewServeMux()
	api, err := orders.New(db)
	mux.Handle("/orders/", http.StripPrefix("/orders", auth(api)))
}
=== orders/orders.go
package orders

import "net/http"
type Orders struct {}

func New(db *DB) (*Orders, error) {
	o := &Orders{ServeMux: http.NewServeMux()}
	o.HandleFunc("GET /open", o.list)
	return o, nil
}
`,
    ['GET /orders/open'],
  ],
  [
    "Go, with routers that methods return, and with the application's own function for routes",
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/orders"
	"shop/shops"
)
import "github.com/gorilla/mux"
type Server struct {}
func main() {
	r := chi.NewRouter()
	r.Route("/api", func(r chi.Router) {
		r.Mount("/orders", orders.Service{
			DB: db,
		}.Routes())
	})
	s := &Server{}
	shops.Serve(s.Router())
}
func (s *Server) Router() *mux.Router {
	return mux.NewRouter().PathPrefix("/v1").Subrouter()
}
=== shops/shops.go
package shops
import "github.com/gorilla/mux"
func Serve(r *mux.Router) {
	r.HandleFunc("/shops", list)
}
=== orders/orders.go
package orders
import "github.com/go-chi/chi/v5"
type Service struct {}
func (s Service) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/", s.list)
	r.Mount("/items", ItemService{
		DB: s.DB,
	}.Routes())
	return r
}
=== orders/items.go
package orders
import "github.com/go-chi/chi/v5"
type ItemService struct {}
func (s ItemService) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/{id}", s.show)
	return r
}
=== api/api.go
package api
import "net/http"
func HandleFunc(path string, handler http.HandlerFunc) {
	http.HandleFunc("/"+path, handler)
}
=== users/users.go
package users
import "shop/api"
func Init() {
	api.HandleFunc("api/users", list)
}
`,
    ['ALL /api/users', 'ALL /v1/shops', 'GET /api/orders', 'GET /api/orders/items/:id'],
  ],
])('%s', (_, files, routes) => expect(routesOf(files)).toEqual(routes))
