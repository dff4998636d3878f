/** Books that were kept before movements said that titles stand for their money: they learn it once, at the first start. */
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, share, toCents } from "../../../src/core/money/money.ts";
import { titleSourceFacts } from "../../../src/modules/titles/shared/titleSources.ts";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { atStart } from "../../core/starting.ts";
import { countedUntil } from "../titles/shared/titles.ts";

const DONE = "gateway.BooksWithReceivables";
const SOURCES = ["PEDIDO", "TITULO"];

/** The payment for which an acquirer or customer owes the title, without the number of the instalment. */
const paymentOf = ({ origem = "", origemId = "" }: ContasJson) => `${origem}:${origemId.replace(/-\d+$/, "")}`;

/**
 * Works in two passes, whose order matters. Movements come first, since their amount tells what
 * was sold, and only titles that are still without a sold amount get their own amount in the
 * second pass.
 */
export function renewBooks(context: Context): void {
  const { store, orgId } = context;
  const [titles, movements] = [context.records(ContasSchema), context.records(MovimentoCaixaSchema)];
  // Hidden titles are grouped too, so that a movement finds its instalments even if they no longer
  // show. Titles PEDIDO with the ids "7-1" and "7-2" both land under "PEDIDO:7".
  const owed = Map.groupBy(
    [
      ...titles.list({ match: { origem: SOURCES } }),
      ...titles.hidden({ match: { origem: SOURCES } }).map(({ data }) => data),
    ],
    paymentOf,
  );
  for (const movement of movements.list({ match: { source: SOURCES, aReceber: false } })) {
    // Brings the movement's key into the form of paymentOf: "TITULO:TITULO:7:estorno" loses its
    // ending, then the doubled word, and becomes "TITULO:7".
    const parts = owed.get((movement.sourceKey ?? "").replace(/:estorno$/, "").replace(/^(\w+):\1:/, "$1:"));
    if (!parts) continue;
    const data: MovimentoCaixaJson = { ...movement, aReceber: true };
    store.put(MovimentoCaixaSchema.typeName, orgId, { id: movement.id!, data: data as JsonObject });
    // A reversal is marked like its original but says nothing about the sale. If one instalment
    // already knows its sold amount, the whole group keeps what it has.
    if (movement.reversesId || parts.some(({ valorVendido }) => valorVendido)) continue;
    const sold = share(
      toCents(movement.valor),
      parts.map(({ valor }) => valor),
    );
    for (const [index, { id = "" }] of parts.entries()) keep(context, id, { valorVendido: fromCents(sold[index]!) });
  }
  for (const title of titles.list()) {
    const { id = "", valor, valorVendido, origem } = title;
    const apuradoAte = countedUntil(title);
    if (apuradoAte && !title.apuradoAte) keep(context, id, { apuradoAte });
    // Without its sale nobody knows the acquirer's fee.
    if (titleSourceFacts(origem).heldBy && !valorVendido) keep(context, id, { valorVendido: valor });
  }
}

/**
 * Reads the entry anew at each call, because the second pass may call it twice for one title: a
 * copy from the list would lose the member that was written first.
 */
function keep({ store, orgId }: Context, id: string, members: ContasJson): void {
  const entry = store.get(ContasSchema.typeName, orgId, id);
  if (entry) store.put(ContasSchema.typeName, orgId, { ...entry, data: { ...entry.data, ...members } as JsonObject });
}

atStart((store) => {
  if (store.readOnly || store.get(DONE, "", "done")) return;
  // The mark is written in the same transaction as the books, so a start that fails halfway leaves
  // neither, and the next one begins again.
  store.transaction(() => {
    for (const { id: orgId = "" } of new Context(store).orgs.list()) renewBooks(new Context(store, { orgId }));
    store.put(DONE, "", { id: "done", data: {} });
  });
});
