/** Starts the embedded gateway: `node gateway/main.ts`. */
import "./zone.ts";
import { once } from "node:events";
import { resolve } from "node:path";
import { serveDist } from "./files.ts";
import { attachRealtime } from "./realtime.ts";
import { importAll } from "./samples.ts";
import { makeServer, type Backend } from "./server.ts";
import { readSession } from "./session.ts";
import { setUp } from "./setup.ts";
import { Store, StoreFailure } from "./store.ts";

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

const port = Number(process.env.PORT || 3000);
if (!Number.isInteger(port) || port < 1 || port > 65535) fail(`PORT must be a number from 1 to 65535, not "${process.env.PORT}".`);

let backend: Backend | undefined;
const server = makeServer(() => backend);
try {
  server.listen(port, "127.0.0.1");
  await once(server, "listening");
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  if (code === "EADDRINUSE") fail(`Port ${port} is in use. Stop the other program, or choose another port with PORT.`);
  fail(`Port ${port} cannot be opened (${message}).`);
}

let store: Store;
try {
  store = new Store(resolve(process.env.ORBIVA_DATA || ".data"));
} catch (error) {
  if (error instanceof StoreFailure) fail(error.message);
  throw error;
}

await importAll("modules");
const { findRoute } = await import("./routes.ts");
const signIn = await setUp(store);

attachRealtime(server, {
  authenticate(token) {
    try {
      const user = readSession(store, token);
      return { id: user.id!, mayEnter: (orgId) => Boolean(user.orgs?.[orgId]) };
    } catch {
      return undefined;
    }
  },
});
backend = { store, findRoute, serveFile: serveDist };

console.log(`Orbiva is ready at http://localhost:${port}`);
if (signIn) {
  const password = signIn.password ? `the password ${signIn.password} (shown only this once)` : "the password in ORBIVA_PASSWORD";
  console.log(`Sign in with ${signIn.email} and ${password}.`);
}
