/*
 * Serves a small website on a loopback port that the system picks, for a browser to log in to,
 * search and order from. One chain of conditions decides each request, and its order matters:
 * login, price list, image and terms come before the cookie check, so they work without a
 * customer. All other paths show the login form until the cookie is there. The server keeps no
 * state of its own, since the cookie alone carries the login.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

const LOGIN = `<title>Login</title><form method="post" action="/login">
  <input name="user" aria-label="User"><input name="password" type="password" aria-label="Password" autofocus>
  <button>Log in</button></form>`;

const SHOP = `<title>Shop</title>
  <form action="/"><input name="q" aria-label="Search"></form>
  <form method="post" action="/order" enctype="multipart/form-data">
    <label>Colour <select name="colour"><option>Moss green</option><option>Sky blue</option></select></label>
    <label>Note <textarea name="note"></textarea></label>
    <input type="file" name="plan" aria-label="Plan">
    <button>Place order</button>
  </form>
  <button type="button" onclick="navigator.geolocation.getCurrentPosition(() => {}, () => {})">Near me</button>
  <a href="/list.csv" download>Price list</a>
  <a href="/terms" target="_blank">Terms</a>
  <p id="clock"></p>
  <script>
    onbeforeunload = event => event.preventDefault();
    // An offer that ends soon: the page never stands still.
    setInterval(() => { clock.textContent = 'Ends in ' + (99999 - Math.round(performance.now() / 100)); }, 100);
  </script>`;

/** A shop on the web: it knows its customers by a cookie, and answers an order with all that it was sent. */
export async function startShop() {
  const server = createServer(async (req, res) => {
    const url = new URL(req.url ?? '', 'http://shop.test');
    const page = (body: string) =>
      res.setHeader('Content-Type', 'text/html; charset=utf-8').end(`<!doctype html>${body}`);
    // The body is read only for `/login`, so `/order` can still read its own below. A wrong
    // password falls through to the cookie check, which shows the form again.
    if (url.pathname === '/login' && (await text(req)).includes('password=secret')) {
      // 303 makes the browser fetch `/` with GET, now with the cookie.
      res.writeHead(303, { Location: '/', 'Set-Cookie': 'customer=ann; Max-Age=9999' }).end();
    } else if (url.pathname === '/list.csv') {
      res.setHeader('Content-Disposition', 'attachment; filename="list.csv"').end('a,b');
    } else if (url.pathname === '/slow.png') {
      // It never comes.
    } else if (url.pathname === '/terms') {
      page('<title>Terms</title><p>No returns</p><img src="/slow.png">');
    } else if (!req.headers.cookie?.includes('customer=ann')) {
      page(LOGIN);
    } else if (url.pathname === '/order') {
      page(`<title>Thanks</title><pre>${await text(req)}</pre>`);
    } else {
      // Without `q` it says `everything`; an empty search, `/?q=`, finds an empty string.
      page(`${SHOP}<p>Found: ${url.searchParams.get('q') ?? 'everything'}</p>`);
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    [Symbol.asyncDispose]: async () => {
      // A request for `/slow.png` stays open, and `close` alone would wait for it.
      server.closeAllConnections();
      server.close();
    },
  };
}
