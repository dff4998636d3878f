/** For tests: all rules are known before the first file asks for a route, and no file hears of what others have done. */
import "./core/zone.ts";
import { afterAll } from "vitest";
import { collect } from "./core/collect.ts";
import { forgetAll } from "./core/starting.ts";

await collect("rules");
await import("./core/routes.ts");
afterAll(forgetAll);
