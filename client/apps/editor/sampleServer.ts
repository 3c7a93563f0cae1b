/** A program with which a new local service begins. */
export const SAMPLE_SERVER = `const { createServer } = require('node:http');

const server = createServer((request, response) => {
  if (request.url === '/health') return response.end('ok');
  if (request.url === '/check') return response.end('business-ok');
  response.setHeader('Content-Type', 'text/html; charset=utf-8');
  response.end('<!doctype html><title>App</title><h1>App is running</h1>');
});

server.listen(Number(process.env.PORT), '127.0.0.1');
`;
