import type { Pack } from '../../contract.ts'

export const beego: Pack = {
  id: 'go/api/beego',
  name: 'Beego',
  libraries: {
    'github.com/beego/beego': ['Beego', 'framework'],
    'github.com/astaxie/beego': ['Beego', 'framework'],
  },
  // `web.Router("/orders", &controllers.Orders{}, "get:List;post:Create")`
  roles: [
    {
      layer: 'entry',
      registers: /\b(?:NS)?Router\(\s*"[^"\n]*"\s*,\s*&?[\w.]+\{\}|^func \(\w+ \*\w*Controller\) [A-Z]\w*\(\) \{/m,
    },
  ],
}
