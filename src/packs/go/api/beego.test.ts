import { expect, test } from 'vitest'
import { beego } from './beego.ts'

test('reads the routes of Beego, with the namespaces around them', () => {
  const text = `import "github.com/beego/beego/v2/server/web"
	web.Router("/login", &controllers.Api{}, "get,post:Login;delete:Logout")
	// web.Router("/old", &controllers.Api{}, "*:Old")
	web.NewNamespace("/v1",
		web.NSNamespace("/orders", web.NSRouter("/:id([0-9]+)", &controllers.Orders{})))
`
  expect(beego.entries?.(text, 'router.go').map(({ root, field, handler }) => [root, field, handler])).toEqual([
    ['GET', '/login', 'Api.Login'],
    ['POST', '/login', 'Api.Login'],
    ['DELETE', '/login', 'Api.Logout'],
    ['ALL', '/v1/orders/:id', undefined],
  ])
})
