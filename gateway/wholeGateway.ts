/** For tests: loads all rules before the first route is asked for, and clears shared state between files. */
import "./core/zone.ts";
import { afterAll } from "vitest";
import { collect } from "./core/collect.ts";
import { forgetAll } from "./core/starting.ts";

await collect("rules");
await import("./core/routes.ts");
afterAll(forgetAll);
