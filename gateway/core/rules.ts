/** Registers the modules' operations: a function for each method of the schema that has rules of its own. */
import type { DescMessage, DescMethod, DescMethodUnary, MessageJsonType } from "@bufbuild/protobuf";
import type { Content, EventStream } from "./content.ts";
import type { Context } from "./context.ts";
import type { Json, JsonObject } from "./protoJson.ts";
import type { Access, Verb } from "./schema.ts";

type Handler<Request, Answer> = (
  request: Request,
  context: Context,
  /** The register's generic operation, which the rule replaces or calls. */
  generic: (request: Request) => Answer,
  /** Returned bytes are finished JSON. */
) => Answer | Promise<Answer | Uint8Array>;

type AnyHandler = Handler<JsonObject, JsonObject>;

export const rules = new Map<DescMethod, AnyHandler>();

/** Defines the operation of a method: `rule(TagService.method.delete, async (request, context) => …)`. */
export function rule<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  run: Handler<MessageJsonType<I>, MessageJsonType<O>>,
): void {
  if (rules.has(method)) throw new Error(`${method.parent.typeName}.${method.name} has two rules.`);
  rules.set(method, run as unknown as AnyHandler);
}

function runRule<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  request: MessageJsonType<I>,
  context: Context,
) {
  const run = rules.get(method);
  if (!run) throw new Error(`${method.parent.typeName}.${method.name} has no rule.`);
  return run(request as JsonObject, context, () => {
    throw new Error(`The rule of ${method.parent.typeName}.${method.name} needs its register.`);
  });
}

/** Runs an operation of another area as if the user had called it, when it has a rule of its own. */
export async function callRule<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  request: MessageJsonType<I>,
  context: Context,
): Promise<MessageJsonType<O>> {
  return (await runRule(method, request, context)) as MessageJsonType<O>;
}

/** As `callRule`, but synchronous, for use within a transaction. */
export function callRuleNow<I extends DescMessage, O extends DescMessage>(
  method: DescMethodUnary<I, O>,
  request: MessageJsonType<I>,
  context: Context,
): MessageJsonType<O> {
  const answer = runRule(method, request, context);
  if (answer instanceof Promise) throw new Error(`The rule of ${method.parent.typeName}.${method.name} has to wait.`);
  return answer as MessageJsonType<O>;
}

interface PathRule extends Access {
  verb: Verb;
  path: string;
  run: (body: JsonObject, context: Context) => Json | Content | EventStream | Promise<Json | Content>;
}

export const pathRules: PathRule[] = [];

/** Defines a route outside the schema. "{id}" and the query arrive as members of the body. */
export function path(verb: Verb, path: string, run: PathRule["run"], access: Partial<Access> = {}): void {
  pathRules.push({ verb, path, run, public: false, permission: "", makerOnly: false, ...access });
}

/** Further paths under which operations answer, each for a part of the records only. */
interface PathAlias {
  /** Beginning of the operations' own paths. */
  from: string;
  /** The beginning under which they answer too. */
  to: string;
  /** Limits the request to the alias's records; refuses others. */
  narrow: (operation: string, body: JsonObject, texts: JsonObject, context: Context) => JsonObject;
}

export const pathAliases: PathAlias[] = [];
export const aliasPaths = (alias: PathAlias): void => void pathAliases.push(alias);
