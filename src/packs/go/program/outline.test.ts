/*
 * Checks that `outlineOf` drops the bodies of plain request handlers, keeps those that matter for
 * routes, and reports the remaining line numbers.
 */
import { expect, test } from 'vitest'
import { outlineOf } from './outline.ts'

test('leaves out the bodies of request handlers, unless they may pass requests on or reject them', () => {
  const text = `package orders

func (h *Handler) list(w http.ResponseWriter, r *http.Request) {
	write(w, h.store.Orders())
}

func show(c *gin.Context) {
	c.JSON(200, find(c.Param("id")))
}

func add(w http.ResponseWriter, r *http.Request) {
	if r.Method != http.MethodPost {
		http.Error(w, "", 405)
	}
}

func files(w http.ResponseWriter, r *http.Request) {
	http.StripPrefix("/files", server).ServeHTTP(w, r)
}

func page(w http.ResponseWriter, r *http.Request) {
	io.WriteString(w, \`
}
\`)
}

func Mount(r *gin.Engine) {
	r.GET("/orders/:id", show)
}`
  const lines = text.split('\n')
  const kept = lines.map((_, index) => index + 1).filter((line) => line !== 4 && line !== 8)
  expect(outlineOf(text)).toEqual({ text: kept.map((line) => lines[line - 1]).join('\n'), lines: kept })
  expect(outlineOf('package orders\n')).toBeUndefined()
})
