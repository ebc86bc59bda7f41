import { expect, test } from 'vitest'
import { routesOf } from '../../../test/support/routes.ts'
import { scratchHome } from '../../../test/support/scratch.ts'

scratchHome()

test('ignores tests, examples and fake servers, but not applications that are named like them', () => {
  const program = `
=== shop/urls.py
from shop.settings import CONFIG
api_prefix = CONFIG.get_api_path()[1:] + '/v1/'
page_prefix = CONFIG.get_page_path()
urlpatterns = [
    path(api_prefix, include('examples.urls')),
    path(f'{page_prefix[1:]}/', include('shop.build.urls')),
    path('tests/', include('shop.tests.urls')),
]
folders = { page_prefix: list_files(os.path.join('shop', 'pages')) }
=== shop/config.py
class Config(dict):
    def get_api_path(self):
        return self.get('API_PATH', '/api')

    def get_page_path(self):
        return self.get('PAGE_PATH', '/pages')
=== shop/settings.py
from .config import Config
CONFIG = Config()
=== examples/urls.py
urlpatterns = [path('examples/', views.examples)]
=== shop/build/urls.py
urlpatterns = [path('builds/', views.builds)]
=== shop/tests/urls.py
from shop.views import show
urlpatterns = [path('<int:id>/', show)]
=== shop/views.py
def show(request, id):
    return None
=== shop/tests/other_urls.py
urlpatterns = [path('unused/', views.unused)]
=== examples/main.py
@app.get('/example')
def example(): ...
=== samples/small/urls.py
urlpatterns = [path('sample/', views.sample)]
=== shop/mock_server.py
@app.get('/fake')
def fake(): ...
=== mocks/payments/main.py
@app.get('/payments')
def payments(): ...
`
  expect(routesOf(program)).toEqual(['ALL /api/v1/examples', 'ALL /pages/builds', 'ALL /tests/:id'])
})
