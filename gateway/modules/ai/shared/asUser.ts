import type { Context } from "../../../core/context.ts";
import { Context as OwnContext } from "../../../core/context.ts";
import { notFound } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";

/** Makes a call in the user's name, with his permissions and without members closed to him. With an id, the work is done only once. */
export async function callAsUser<T = JsonObject>(
  context: Context,
  verb: string,
  path: string,
  body: object = {},
  requestId?: string,
): Promise<T> {
  // Import this late, since routes are made from all rules.
  const { findRoute } = await import("../../../core/routes.ts");
  const found = findRoute(verb, path);
  if (!found) throw notFound(`A operação ${path} não existe.`);
  const own = new OwnContext(context.store, { ...context.caller, requestId });
  own.admit(found.route);
  const answer = await found.route.run(body as JsonObject, found.parameters, own);
  return (answer instanceof Uint8Array ? JSON.parse(Buffer.from(answer).toString("utf8")) : answer) as T;
}
