import { idOf, type LocalServer, type Plan, serve, type Turn } from '../support/modelPlan.ts'

export interface Shop extends LocalServer {
  orders: string[]
}

const PAGES: Record<string, (query: URLSearchParams) => string> = {
  '/': () =>
    '<title>Shop</title><h1>Shop</h1><form action="/search"><input name="q" placeholder="Search"></form>',
  '/search': query => `<title>Results</title><h1>${query.get('q')} for 12 €</h1>
    <form action="/order"><input type="hidden" name="item" value="${query.get('q')}">
    <select name="size"><option>Small<option>Large</select><button>Buy</button></form>
    <script>document.querySelector('button').append('🫖'[0])</script>`,
  '/order': () => '<title>Thanks</title>Order number 4711',
}

export async function openShop(): Promise<Shop> {
  const orders: string[] = []
  const server = await serve(({ url = '' }, _body, response) => {
    const { pathname, searchParams } = new URL(url, 'http://shop')
    if (pathname === '/order') orders.push(`${searchParams.get('item')} ${searchParams.get('size')}`)
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    response.end(`<!doctype html>${PAGES[pathname]?.(searchParams) ?? ''}`)
  })
  return { ...server, orders }
}

export const SHOP_ANSWER = 'Ordered: **4711** für 12 € <b>🫖</b>'

/** Buys a large teapot. Element numbers and the answer come from what the tools gave. */
export function shopping({ address }: Shop): Plan {
  const read: Turn = { calls: [['read_page']] }
  let order = ''
  return [
    { thinking: 'I open the shop.', calls: [['navigate', { url: address }], ['read_page']] },
    page => ({ calls: [['type_text', { id: idOf(page, 'Search'), text: 'teapot', press_enter: true }]] }),
    read,
    page => ({
      calls: [
        ['select_option', { id: idOf(page, 'select'), option: 'large' }],
        ['click', { id: idOf(page, 'Buy') }],
      ],
    }),
    read,
    page => {
      order = /Order number (\d+)/.exec(page)?.[1] ?? 'nothing'
      return { calls: [['go_back'], ['screenshot']] }
    },
    () => ({ text: SHOP_ANSWER.replace('4711', order) }),
  ]
}
