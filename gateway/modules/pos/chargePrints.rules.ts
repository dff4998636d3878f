/** Prints receipts of charges, and the list of charges. */
import { TransactionService } from "#schema/checkout/checkout_pb.js";
import { chargeStatus, receiptLines } from "../../../src/modules/pos/shared/chargeTexts.ts";
import { invalid } from "../../core/errors.ts";
import { eachOnce } from "../../core/pick.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { charges } from "./charges.ts";

// Both rules collect charges and hand them to `reportAnswer`, whose `modulo` picks the template.
// Printing takes charges by their own ids or by those of their origin and also returns the receipt
// lines, while the report takes a filter or a selection.
rule(TransactionService.method.print, async ({ ids = [], originIds = [] }, context) => {
  const found = [
    ...ids.map((id) => charges(context).get(id)),
    ...(originIds.length ? charges(context).list({ match: { originId: originIds } }) : []),
  ];
  // A charge that was chosen by its id and also through its origin is printed once.
  const unique = eachOnce(found);
  if (!unique.length) throw invalid("Escolha as transações para imprimir.", "ids");
  const receipts = unique.map((charge) => ({ lines: receiptLines(charge) }));
  return { receipts, response: await reportAnswer(context, { modulo: "transacao_comprovante", data: { receipts } }) };
});

// Chosen ids replace a `match` of the filter, but its other conditions still apply. Without an
// order, the charges are sorted by `createdAt`.
rule(
  TransactionService.method.report,
  async ({ listRequest: { ids, filter } = {}, tipoRelatorio, sendByEmail }, context) => {
    const orderBy = filter?.orderBy?.length ? filter.orderBy : [{ fieldName: "createdAt" }];
    // All matching charges, not only the page that the list shows.
    const found = charges(context).list({
      ...filter,
      ...(ids?.length && { match: { id: ids } }),
      orderBy,
      limit: 0,
      page: 0,
      skip: 0,
    });
    // Adds the status as text, because the template of the list groups its rows by `situacao`.
    const data = found.map((charge) => ({ ...charge, situacao: chargeStatus(charge)[0] }));
    return {
      response: await reportAnswer(context, {
        modulo: "transacao_relatorios",
        name: tipoRelatorio,
        data: { data },
        mail: sendByEmail,
      }),
    };
  },
);
