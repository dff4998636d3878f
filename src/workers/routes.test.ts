/*
 * Checks isStaticFile against a table of paths, each turned into a full address first.
 */
import { expect, it } from "vitest";
import { isStaticFile } from "./routes";

// The last row is false because the API check searches the whole address, query included, while
// the extension is read from the pathname alone.
it.each([
  ["/", false],
  ["/pedidos/12", false],
  ["/ajuda.html", false],
  ["/assets/index-B1gR5zqd.js", true],
  ["/img/logo.png?v=2", true],
  ["/img/logo.PNG.map", false],
  ["/settings.json", false],
  ["/api/filemanager/foto.png", false],
  ["/loja/api?arquivo=foto.png", false],
  ["/foto.png?de=/api/filemanager/1", false],
])("%s from the cache: %s", (path, cached) => {
  expect(isStaticFile(`https://erp.test${path}`)).toBe(cached);
});
