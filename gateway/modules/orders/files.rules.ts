/** Sales documents from files, and files of sales documents. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import type { TableColumn } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { PRICE_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { documentType, isDocumentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { tellTakenAlong } from "../../core/takenAlong.ts";
import { takeLines, type Taken } from "../../core/imports.ts";
import { escapeHtml } from "../../core/pages.ts";
import { rule } from "../../core/rules.ts";
import { broughtWith } from "../titles/shared/brought.ts";
import { methodOf } from "../titles/shared/titles.ts";
import { post } from "./postings.rules.ts";
import { importOrder } from "./importer.ts";
import { contractColumns, fileColumns, linesOf, readOrders, type FileLine } from "./orderFile.ts";
import { demandRight, ofType, orders } from "./shared/orders.ts";

/**
 * The table counterpart of what forFile keeps in JSON when metadata is asked for. The export
 * appends these after the other columns, so the positions of the columns before them stay the same
 * with or without metadata.
 */
const metadataColumns: TableColumn<FileLine>[] = [
  { key: "userName", caption: "Cadastrado por", read: ({ order }) => order.userName },
  {
    key: "updatedAt",
    caption: "Alterado em",
    read: ({ order }) => formatDatetime(order.updatedAt, "DD/MM/YYYY HH:mm"),
  },
];

/** Removes what must not or need not leave the company: prescriptions, passwords, logs. */
function forFile(
  { events: _1, alteracoes: _2, webhooks: _3, otica: _9, os, ...order }: PedidoJson,
  withMetadata: boolean,
): PedidoJson {
  // The fields dropped in the parameter list go in either case; these four go only when no
  // metadata is wanted.
  const { userId: _4, userName: _5, updatedAt: _6, revisao: _7, ...plain } = order;
  // An order may have no os, and the empty object lets the destructuring work all the same.
  const { garantidorSenha: _8, ...safe } = os ?? {};
  // Writes os only where the order had one, so a plain sale doesn't come out with an empty os
  // object.
  return { ...(withMetadata ? order : plain), ...(os && { os: safe }) };
}

// Lists the matching documents once and hands them to exportTable in one of two shapes: rows for a
// table, or whole documents for JSON. The type falls back to "ped".
rule(PedidoToolsService.method.export, ({ format, filter = {}, type = "ped", includeMetadata = false }, context) => {
  if (!isDocumentType(type)) throw invalid("Tipo de documento não informado", "type");
  // The conditions of the document type and those of the filter are joined because the conditions
  // key below replaces the one spread from the filter. Without the join, one of the two sets would
  // be lost.
  const conditions = [...(ofType(context, type).conditions ?? []), ...(filter.conditions ?? [])];
  // All matching documents, not only the page that the list shows.
  const found = orders(context).list({
    ...filter,
    conditions,
    orderBy: [{ fieldName: "createdAt" }],
    limit: 0,
    page: 0,
    skip: 0,
  });
  tellTakenAlong(context, "sales", found);
  // Every format but JSON counts as a table, a missing one too. A document can fill several rows
  // there, hence the flatMap; the shape that isn't used stays an empty list.
  const isTable = format !== "EXPORT_FORMAT_JSON";
  return {
    export: exportTable(format, {
      name: documentType(type).plural,
      columns: [
        ...fileColumns,
        ...(type === CONTRACT ? contractColumns : []),
        ...(includeMetadata ? metadataColumns : []),
      ],
      records: isTable ? found.flatMap(linesOf) : [],
      whole: isTable ? [] : found.map((order) => forFile(order, includeMetadata)),
    }),
  };
});

/**
 * How many entries are taken in before other requests get a turn: 250 entries go as 100, 100 and
 * 50.
 */
const IN_PART = 100;

/**
 * Builds the HTML report from the totals. Names, numbers and messages can carry text from the
 * file, so they are escaped before they go into the markup. The part on unchanged documents
 * appears only when there are some, and the table only when something was refused.
 */
const reportOf = (title: string, taken: Taken<PedidoJson>): string => {
  const rows = taken.refused.map(
    ({ line, record, message }) =>
      `<tr><td>${line}</td><td>${escapeHtml(String(record.numero ?? ""))}</td><td>${escapeHtml(record.pessoa?.nome ?? "")}</td><td>${escapeHtml(message)}</td></tr>`,
  );
  const counts = `<p>${taken.created} incluído(s), ${taken.updated} atualizado(s), ${taken.refused.length} falha(s)${taken.unchanged ? `, ${taken.unchanged} já finalizado(s) e sem mudança` : ""}.</p>`;
  const table = rows.length
    ? `<table border="1" cellpadding="6" style="border-collapse:collapse"><tr><th>Linha</th><th>Número</th><th>Cliente</th><th>Por que não entrou</th></tr>${rows.join("")}</table>`
    : "";
  return `<div style="font-family:sans-serif"><h1>${escapeHtml(title)}</h1>${counts}${table}</div>`;
};

/** Whether a list of open debts has brought already what the customer owes for the sale. */
function isListed(context: Context, order: PedidoJson): boolean {
  // Cancelled debts don't count. At least one other must exist, since an empty sum of 0 would pass
  // the comparison too. Amounts are compared in cents, free of rounding noise: for a sale of 300,
  // debts of 100 and 200 count as listed, while 100 and 250 exceed the sale and don't.
  const debts = broughtWith(context, order).filter(({ situacao }) => situacao !== "CANCELADO");
  return debts.length > 0 && toCents(sum(debts.map(({ valor }) => valor))) <= toCents(order.valorTotal);
}

// Asks for the rights, reads the file into documents, takes them part by part and answers with one
// report on all of them. A refused document is counted and the rest go on.
rule(
  PedidoToolsService.method.import,
  async ({ data = "", fileName = "", tipo = "ped", validateOnly = false, ...options }, context) => {
    if (!isDocumentType(tipo)) throw invalid("Tipo de documento não informado", "tipo");
    demandRight(context, { tipo }, "cria");
    // Every right is asked for before the data is read, so these checks depend on the options
    // alone and not on what the file holds.
    if (options.updateIfExists) demandRight(context, { tipo }, "altera");
    // Imported prices count as typed ones.
    if (options.importPedido) context.demand(PRICE_RIGHT);
    // Booking past payments needs the same permission as booking by hand.
    if (options.lancaCaixa) context.demand("financeiro.movimento_caixa.cria");
    if (options.importConta) context.demand("financeiro.contas_receber.cria");
    const lines = readOrders(data, tipo);
    if (!lines.length) throw invalid("O arquivo não tem documentos para importar.", "data");
    // Says which traces of past payments are wanted. With both false, the callback below posts
    // nothing.
    const past = { till: Boolean(options.lancaCaixa), titles: Boolean(options.importConta) };
    const taken: Taken<PedidoJson> = { created: 0, updated: 0, unchanged: 0, refused: [] };
    for (let start = 0; start < lines.length; start += IN_PART) {
      const part = takeLines(
        context,
        lines.slice(start, start + IN_PART),
        (file, problems) => {
          // A document that came with problems goes no further: no transaction is opened for it.
          if (problems.length) return undefined;
          // A transaction for each document, so that a refused one leaves nothing behind.
          return context.transaction(() =>
            importOrder(context, file, { ...options, tipo, fileName }, (own, order, payment) => {
              // Looks the method up through the context that importOrder hands in, not the outer
              // one. The method may be missing, which the optional access below allows for.
              const method = methodOf(own, payment.formaPagamentoId);
              const isOwed = method?.lancarContasReceber && !isPassedOn(payment.tipoPagamento);
              // Skips a payment whose debt is already here from a list of open debts; posting it
              // would make the customer owe the same sale twice. Payments that leave no debt are
              // not held back by this.
              if (past.titles && isOwed && isListed(own, order)) return;
              if (past.till || past.titles) post(own, order, payment, method, past);
            }),
          );
        },
        { validateOnly },
      );
      // Each part reports only on itself, so its counts are added to the totals of the whole file.
      taken.created += part.created;
      taken.updated += part.updated;
      taken.unchanged += part.unchanged;
      taken.refused.push(...part.refused);
      // Let other requests run between the parts of a long file.
      await new Promise((resolve) => setImmediate(resolve));
    }
    // Unchanged documents count neither as success nor as failed in the answer; only the HTML
    // mentions them.
    const title = `${validateOnly ? "Conferência" : "Importação"} de ${fileName || "arquivo"}`;
    return {
      report: {
        success: taken.created + taken.updated,
        failed: taken.refused.length,
        htmlReport: reportOf(title, taken),
      },
    };
  },
);
