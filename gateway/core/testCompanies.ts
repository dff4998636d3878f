/** For tests: a store with a few companies, each with an administrator, and contexts like those of real calls. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { OrgJson } from "#schema/org/org_pb.js";
import { createCompany, memberOf } from "./access/companies.ts";
import { collect } from "./collect.ts";
import { Context } from "./context.ts";
import type { Refusal } from "./errors.ts";
import { noteCommit } from "./once.ts";
import type { JsonObject } from "./protoJson.ts";
import { Store } from "./store.ts";

export interface TestCompanies {
  store: Store;
  system: Context;
  /** A context for a user; the administrator of a company has the id "<company id>.admin". */
  as: (userId: string, orgId?: string) => Context;
  call: <T = JsonObject>(context: Context, verb: string, path: string, body?: object) => Promise<T>;
  close: () => void;
}

export function makeTestCompanies(orgs: OrgJson[], findRoute: typeof import("./routes.ts").findRoute): TestCompanies {
  const folder = mkdtempSync(join(tmpdir(), "orbiva-companies-"));
  const store = new Store(folder, noteCommit);
  const system = new Context(store);
  for (const org of orgs) {
    const { id = "" } = createCompany(system, org);
    system.orgs.update(id, { ...system.orgs.get(id), ...org });
    const name = `${id}.admin`;
    system.users.create(
      { name, email: `${name}@x.example`, username: name, defaultOrgId: id, orgs: { [id]: memberOf(id, "admin") } },
      name,
    );
  }
  return {
    store,
    system,
    as: (userId, orgId) =>
      new Context(store, { user: system.users.get(userId), orgId: orgId ?? system.users.get(userId).defaultOrgId }),
    async call<T>(context: Context, verb: string, path: string, body: object = {}) {
      const { route, parameters } = findRoute(verb, path)!;
      if (!route.public) context.admit(route);
      return (await route.run(body as JsonObject, parameters, context)) as T;
    },
    close: () => (store.close(), rmSync(folder, { recursive: true })),
  };
}

/** As `makeTestCompanies`, with the rules of all modules. */
export async function makeWholeCompanies(orgs: OrgJson[]): Promise<TestCompanies> {
  await collect("rules");
  const { findRoute } = await import("./routes.ts");
  return makeTestCompanies(orgs, findRoute);
}

/** For tests: "done", or the message of the refusal. */
export const outcome = (promise: Promise<unknown>): Promise<string> =>
  promise.then(
    () => "done",
    (error: Refusal) => `${error.code}: ${error.message}`,
  );
