/** Reads a supplier's offer or confirmation with an AI, as a draft order. */
import { PurchaseOrderService } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { lineTotal, toCents, fromCents } from "../../../src/core/money/money.ts";
import { vendorFields } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { mapInPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import {
  knownPerson,
  knownProduct,
  readDocument,
  seesPeople,
  seesProducts,
  unknownPerson,
} from "../ai/shared/documents.ts";

rule(PurchaseOrderService.method.leDocumentoIa, async (request, context) => {
  const { pessoa, itens, observacoes, frete, desconto, condicaoPagamento } = await readDocument(context, request);
  // With no lines read there is no draft at all, just an empty list of warnings.
  if (!itens.length) return { avisos: [] };
  const vendor = knownPerson(context, pessoa);
  const unknown: string[] = [];
  // Besides mapping, this fills `unknown`, which the warnings below read. A line without a known
  // product keeps the name as read and an empty `productId`.
  const items = await mapInPortions(itens, ({ nome, codigo, unidade, quantidade, valor }) => {
    const product = knownProduct(context, { nome, codigo });
    if (!product) unknown.push(nome);
    // A missing or zero quantity counts as 1, so a line with just a value of 12.50 totals 12.50.
    const quantity = quantidade || 1;
    return {
      productId: product?.id ?? "",
      productName: product?.nome ?? nome,
      unit: product?.un || unidade || "UN",
      quantity,
      unitPrice: valor,
      totalAmount: fromCents(lineTotal(quantity, valor)),
    };
  });
  // Adds in whole cents to avoid floating-point drift: lines of 10.10 and 20.20 with 5 freight and
  // 2 discount give 1010 + 2020 + 500 - 200 = 3330, that is 33.30.
  const total =
    items.reduce((sum, { totalAmount }) => sum + toCents(totalAmount), 0) + toCents(frete) - toCents(desconto);
  // Conditions that don't apply leave `false` or 0 in the list, which the filter removes. The
  // warnings depend on what the user may see.
  const avisos = [
    !vendor &&
      seesPeople(context) &&
      (pessoa.nome
        ? unknownPerson(context, pessoa, `"${pessoa.nome}" não está no cadastro de fornecedores.`)
        : "O documento não diz quem é o fornecedor."),
    unknown.length &&
      seesProducts(context) &&
      `Sem produto no cadastro, e por isso fora do pedido: ${unknown.join(", ")}.`,
  ].filter((text): text is string => Boolean(text));
  // Nothing is stored here; the draft goes back to the caller. A known vendor's data come from his
  // record, otherwise from the document. `nomesLidos` keeps the names as read, in the order of the
  // items, even where a product's name has replaced them.
  return {
    purchaseOrder: {
      ...(vendor
        ? vendorFields(vendor)
        : {
            vendorName: pessoa.nome,
            vendorTaxId: pessoa.cpfCnpj,
            vendorPhone: pessoa.telefone,
            vendorEmail: pessoa.email,
          }),
      paymentTerms: condicaoPagamento,
      freightAmount: frete,
      discountAmount: desconto,
      notes: observacoes,
      items,
      totalAmount: fromCents(total),
    },
    avisos,
    nomesLidos: itens.map(({ nome }) => nome),
  };
});
