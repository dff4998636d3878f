/** Finds the operation for an HTTP verb and path: routes of the schema, and hand-written ones. */
import { ScalarType, type DescMessage, type DescMethod } from "@bufbuild/protobuf";
import type { Content, EventStream } from "./content.ts";
import type { Context } from "./context.ts";
import { decodePart, unavailable } from "./errors.ts";
import { fieldNamed } from "./filter.ts";
import { answerOpenTo, checkGlimpse, glimpseFor, shortened } from "./guards.ts";
import { checkLimits, checkLists, checkPlainLists, largestLists } from "./limits.ts";
import { isObject, mapSealed, readMessage, withoutSecrets, type Json, type JsonObject } from "./protoJson.ts";
import { once } from "./once.ts";
import type { Reading } from "./readers.ts";
import { readsAll } from "./query.ts";
import { accessOf, besideOthers, genericOperation, pageByPage } from "./registers.ts";
import { pathAliases, pathRules, rules } from "./rules.ts";
import type { Store } from "./store.ts";
import { seal, unseal } from "./vault.ts";
import { actionOf, answersOthers, registers, routeOf, services, type Access, type Verb } from "./schema.ts";

/**
 * At load, builds a tree of path parts with a handler per verb at its nodes; for a request, walks
 * that tree to the handler and its path parameters. Schema methods go in first, then hand-written
 * paths, then `PUT` variants with an id, then aliases, so the first two groups win over the last
 * two. Rules, path rules and aliases are read while this module loads, so they must be registered
 * before it is imported. A schema handler checks and types the request, seals members, runs the
 * rule or the generic operation, and then unseals and trims the answer.
 */
export interface Route extends Access {
  /** `texts` are the values of path and query. */
  run: (body: JsonObject, texts: JsonObject, context: Context) => Promise<Json | Content | EventStream | Uint8Array>;
  /** How much the call reads, if it only reads. */
  reading?: (body: JsonObject, store: Store) => Reading | undefined;
}

/**
 * One place in the tree. Parameter names belong to the route and not to the node, since paths such
 * as `/a/{id}` and `/a/{code}/b` share the same `parameter` branch.
 */
interface Node {
  words: Map<string, Node>;
  parameter?: Node;
  routes: Map<Verb, { route: Route; names: string[] }>;
}

const node = (): Node => ({ words: new Map(), routes: new Map() });
const root = node();

const isParameter = (part: string) => part.startsWith("{");

/**
 * Walks down from the root, making nodes as needed. The piece before the first slash is dropped,
 * so a path has to begin with "/".
 */
function add(verb: Verb, path: string, route: Route, replace = true): void {
  const parts = path.split("/").slice(1);
  let place = root;
  for (const part of parts) {
    if (isParameter(part)) place = place.parameter ??= node();
    else place = place.words.get(part) ?? place.words.set(part, node()).get(part)!;
  }
  // A second operation for the same verb and path stops the start with an error, or, with
  // `replace` false, leaves the earlier one in place.
  if (place.routes.has(verb)) {
    if (!replace) return;
    throw new Error(`Two operations answer ${verb} ${path}.`);
  }
  place.routes.set(verb, { route, names: parts.filter(isParameter).map((part) => part.slice(1, -1)) });
}

/** Finds the route of a path, with its parameters. Fixed words win over parameters. */
export function findRoute(verb: string, path: string): { route: Route; parameters: JsonObject } | undefined {
  // Split first and decoded afterwards, so that a slash that comes out of decoding stays inside
  // its part.
  const parts = path.split("/").slice(1).map(decodePart);
  const search = (place: Node, index: number, values: string[]): ReturnType<typeof findRoute> => {
    if (index === parts.length) {
      // A node without this verb counts as no match, and the search goes back to try a parameter
      // higher up.
      const found = place.routes.get(verb as Verb);
      return (
        found && { route: found.route, parameters: Object.fromEntries(found.names.map((name, i) => [name, values[i]])) }
      );
    }
    // With `/tags/all/x` and `/tags/{id}` registered, `/tags/all` first enters the word "all",
    // finds no route there, and then matches the parameter with id "all". An empty part never
    // fills a parameter, so `/tags/` does not reach `/tags/{id}`.
    const word = place.words.get(parts[index]);
    return (
      (word && search(word, index + 1, values)) ??
      (place.parameter && parts[index] ? search(place.parameter, index + 1, [...values, parts[index]]) : undefined)
    );
  };
  return search(root, 0, []);
}

/** Converts the texts from path and query to the types in the schema. */
function typed(desc: DescMessage, texts: JsonObject): JsonObject {
  // A list named once in the query arrives as a single text and is wrapped: `ids=5` becomes
  // `["5"]`. Names the schema lacks pass through unchanged, as do flags other than "true" and
  // "false"; judging them is left to `readMessage`.
  return Object.fromEntries(
    Object.entries(texts).map(([name, value]) => {
      const field = fieldNamed(desc, name);
      const isFlag = field?.scalar === ScalarType.BOOL && (value === "true" || value === "false");
      return [
        field?.jsonName ?? name,
        field?.fieldKind === "list" ? ([value].flat() as Json[]) : isFlag ? value === "true" : value,
      ];
    }),
  );
}

/** Removes duplicate ids from a request. */
function namedOnce({ fields }: DescMessage, request: JsonObject): JsonObject {
  // Changes the request in place. Covers plain lists called `ids` or ending in `Ids`, and keeps
  // first occurrences in order: 7, 3, 7 becomes 7, 3.
  for (const { jsonName, fieldKind, message } of fields) {
    const value = request[jsonName];
    if (fieldKind === "list" && !message && /(^i|I)ds$/.test(jsonName) && Array.isArray(value))
      request[jsonName] = [...new Set(value)];
  }
  return request;
}

/** Purpose for which encrypted members are sealed (see `vault.ts`). */
const MEMBER = "member";

/** Decrypts a member; empty if the data were moved here without the key. */
function textOf(store: Store, sealed: string): string {
  try {
    return unseal(store, MEMBER, sealed);
  } catch {
    return "";
  }
}

function methodRoute(method: DescMethod): Route {
  const register = registers.get(method.parent);
  const action = register && actionOf(method, register.record);
  // Looked up once, when the route is built: a rule defined later would go unnoticed.
  const run = rules.get(method);
  const generic = register && action && genericOperation(action, method, register);
  const { aside, ...access } = accessOf(method);
  const asks = /^(List|Get)/.test(method.name);
  const isOpenRead = Boolean(register?.open) && (action === "list" || action === "get");
  return {
    ...access,
    // A list whose filter makes the store read all records weighs more than a page; methods not
    // named List or Get yield undefined unless they are marked `aside`.
    reading(body, store) {
      if (aside) return "much";
      if (
        action === "list" &&
        isObject(body.filter) &&
        readsAll(register!.record, body.filter, (from) => store.isLarge(register!.record.typeName, from))
      )
        return "search";
      return asks ? "page" : undefined;
    },
    async run(body, texts, context) {
      // Runs on the raw body, before it is parsed, with a bound that depends on who may call and
      // on whether the method asks or changes.
      checkLists(method.input, body, largestLists[answersOthers(access) ? "foreign" : asks ? "asking" : "changing"]);
      // Path and query are spread last, so an id in the path wins over one in the body.
      const request = namedOnce(method.input, readMessage(method.input, { ...body, ...typed(method.input, texts) }));
      checkLimits(method.input, request, { deep: false, record: register?.record });
      const glimpse = isOpenRead ? glimpseFor(context, register!.record) : undefined;
      if (glimpse) checkGlimpse(context, glimpse, request);
      // Handed to the rule as its `generic`. It throws when called for a method without a register
      // operation, so such a method needs a rule that does the work alone.
      const proceed = (changed: JsonObject) => {
        if (!generic) throw unavailable(`A operação ${method.parent.typeName}.${method.name}`);
        return generic(changed, context);
      };
      const { store } = context;
      // Sealed before rule or register sees it, so both work with the encrypted text; empty
      // members stay empty.
      const kept = mapSealed(method.input, request, (text) => text && seal(store, MEMBER, String(text)));
      const answerTo = (asked: JsonObject) =>
        (run ? run(asked, context, proceed) : proceed(asked)) as JsonObject | Promise<JsonObject>;
      const page = action === "list" ? pageByPage(method, register!.record, kept) : undefined;
      const pageOf = ({ request: asked, cut }: NonNullable<typeof page>) => {
        const answer = answerTo(asked);
        return answer instanceof Promise ? answer.then(cut) : cut(answer);
      };
      // `mayWait` is true just for rules declared `async`; a plain function that returns a promise
      // does not count.
      const work = {
        content: [`${method.parent.typeName}.${method.name}`, request] satisfies [string, JsonObject],
        run() {
          if (page) return pageOf(page);
          // Merging happens inside `run`, right before the operation, so that it sees what others
          // have saved by then.
          return answerTo(action === "update" ? besideOthers(method, register!, kept, context) : kept);
        },
        mayWait: run?.constructor.name === "AsyncFunction",
        // True if a record named in the answer has since been marked deleted in the caller's
        // company. Lists in the answer are not looked at.
        isGone: (answer: JsonObject) =>
          method.output.fields.some(({ jsonName, fieldKind, message }) => {
            const made = fieldKind === "message" ? answer[jsonName] : undefined;
            const id = isObject(made) && typeof made.id === "string" ? made.id : "";
            // Visitors have no company of their own.
            const { orgId } = context.caller;
            return Boolean(id && orgId && store.get(message!.typeName, orgId, id)?.deletedAt);
          }),
        finish(answer: JsonObject | Uint8Array) {
          // A thread has written the whole answer already.
          if (answer instanceof Uint8Array) return JSON.parse(new TextDecoder().decode(answer)) as JsonObject;
          // From the inside out: secrets are removed, sealed members are decrypted, and then the
          // answer is limited to what this caller may see. A rule's answer is first read against
          // the schema, unlike a generic one.
          const open = answerOpenTo(
            context,
            method.output,
            mapSealed(
              method.output,
              withoutSecrets(method.output, run ? readMessage(method.output, answer) : answer),
              (text) => text && textOf(store, String(text)),
            ),
          );
          return glimpse ? shortened(glimpse, register!.record, open, method.output) : open;
        },
      };
      // Calls with a request id leave running and finishing to `once`.
      if (context.caller.requestId) return once(context, work);
      const answer = await work.run();
      return answer instanceof Uint8Array ? answer : work.finish(answer);
    },
  };
}

for (const method of services.flatMap((service) => service.methods)) {
  const { verb, path } = routeOf(method);
  add(verb, path, methodRoute(method));
}
for (const { verb, path, run, ...access } of pathRules) {
  add(verb, path, {
    ...access,
    // Texts from path and query win over body members and stay texts, as no schema converts them.
    run: async (body, texts, context) => {
      if (answersOthers(access)) checkPlainLists(body);
      return run({ ...body, ...texts }, context);
    },
  });
}
// Some services of the client put the id into the path of an update too, so add that route.
for (const method of services.flatMap((service) => service.methods)) {
  const { verb, path } = routeOf(method);
  // Gives way where such a route exists already.
  if (verb === "PUT" && !path.includes("{")) add("PUT", `${path}/{id}`, methodRoute(method), false);
}
for (const { from, to, narrow } of pathAliases) {
  for (const method of services.flatMap((service) => service.methods)) {
    const { verb, path } = routeOf(method);
    // The added slash keeps `/tag` from also catching `/tags`.
    if (path !== from && !path.startsWith(`${from}/`)) continue;
    const route = methodRoute(method);
    // `narrow` gets body and texts before conversion; if it throws, the operation does not start.
    const run: Route["run"] = async (body, texts, context) =>
      route.run(narrow(method.localName, body, texts, context), texts, context);
    // From `/a` to `/b`, `/a/{id}` also answers as `/b/{id}`, with the access rules of the
    // original.
    add(verb, to + path.slice(from.length), { ...route, run }, false);
  }
}
