/** Quotes and authorizations have paths of their own, which find no documents of other types. */
import type { JsonObject } from "../../core/protoJson.ts";
import type { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import { aliasPaths } from "../../core/rules.ts";
import { orders } from "./shared/orders.ts";

/** Names of parameters that hold ids of documents. */
const NAMES = ["id", "parentId", "parent_id", "pedidoId", "ids", "parentIds"];

/** Operations whose `tipo` is that of a fiscal note, not of the document. */
const ofNotes = new Set(["enviaNFe", "dfeDanfe"]);

function narrow(tipo: string, operation: string, body: JsonObject, texts: JsonObject, context: Context): JsonObject {
  const ids = NAMES.flatMap((name) => [texts[name], body[name]].flat()).filter(
    (id) => typeof id === "string" && id !== "",
  );
  const stranger = ids.some((id) => (orders(context).find(id as string)?.tipo ?? tipo) !== tipo);
  if (stranger) throw notFound("Este documento não está entre os deste tipo.");
  if (ofNotes.has(operation)) return body;
  const { pedido } = body;
  return {
    ...body,
    tipo,
    types: [tipo],
    ...(operation === "export" && { type: tipo }),
    ...(pedido && typeof pedido === "object" && { pedido: { ...(pedido as JsonObject), tipo } }),
  };
}

for (const [to, tipo] of [
  ["/quotes", "orc"],
  ["/authorized-sales", "TIPO_AUTHORIZATION"],
] as const) {
  aliasPaths({
    from: "/pedidos",
    to,
    narrow: (operation, body, texts, context) => narrow(tipo, operation, body, texts, context),
  });
}
