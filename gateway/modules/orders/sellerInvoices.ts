/** Invoices to resellers: the open documents of a reseller's customers become one receivable in his name. */
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { openCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { gatherTitles, INVOICE } from "../titles/shared/gather.ts";
import { keepTitle, titles } from "../titles/shared/titles.ts";
import type { Billable } from "./billable.ts";
import { changeOrder } from "./shared/orders.ts";
import { receivePayments } from "./shared/receiving.ts";
import { SALE, titleKeys } from "./shared/saleTitles.ts";

/** The payment method that settles such documents. It cannot be chosen in sales, and does not use the customer's credit limit. */
function methodId(context: Context): string {
  const methods = context.records(PaymentMethodSchema);
  const nome = "Fatura do vendedor";
  const known =
    methods.first({ match: { nome } }) ??
    methods.create({
      nome,
      tipoPagamento: "CREDIARIO",
      lancarContasReceber: true,
      naoVerificaLimiteCredito: true,
      disponivelVenda: false,
    });
  return known.id!;
}

/** Moves a title from the customer to the seller. */
function moveTo(context: Context, seller: PersonJson, title: ContasJson): ContasJson {
  const { pessoaId, pessoaNome, pessoaCpfCnpj } = title;
  if (pessoaId === seller.id) return title;
  const customer = {
    pessoaReferenciaId: pessoaId,
    pessoaReferenciaNome: pessoaNome,
    pessoaReferenciaCpfCnpj: pessoaCpfCnpj,
  };
  return keepTitle(
    context,
    { ...title, ...customer, pessoaId: seller.id, pessoaNome: seller.name, pessoaCpfCnpj: seller.cpfCnpj },
    title,
  );
}

/** Settles a document with a payment that the seller owes. */
function resell(context: Context, seller: PersonJson, { id, date }: Billable, formaPagamentoId: string): ContasJson[] {
  const paymentId = newId();
  const due = startOf(date < today() ? today() : date);
  const order = changeOrder(context, id, (open) =>
    receivePayments(context, open, [
      {
        id: paymentId,
        formaPagamentoId,
        valorPago: fromCents(openCents(open, { withEntered: true })),
        parcelas: [{ vencimento: due }],
      },
    ]),
  );
  const payment = order.pagamentos!.find((one) => one.id === paymentId)!;
  const made = titles(context).list({ match: { origem: SALE, origemId: titleKeys(payment) } });
  return made.map((title) => moveTo(context, seller, title));
}

export interface Invoiced {
  /** The invoice; missing if no document could be included. */
  invoice?: ContasJson;
  documents: Billable[];
  problems: string[];
}

/**
 * Makes the invoice. Its documents are no longer open, so that no later run includes them again; one that cannot be settled is reported, and the
 * others go on.
 */
export function invoiceSeller(
  context: Context,
  plan: BillingPlanJson,
  seller: PersonJson,
  found: readonly Billable[],
  areTitles: boolean,
): Invoiced {
  return context.transaction(() => {
    const formaPagamentoId = areTitles ? "" : methodId(context);
    const [documents, parts, problems]: [Billable[], ContasJson[], string[]] = [[], [], []];
    for (const document of found) {
      try {
        parts.push(
          ...context.transaction(() =>
            areTitles || document.isTitle
              ? [moveTo(context, seller, titles(context).get(document.id))]
              : resell(context, seller, document, formaPagamentoId),
          ),
        );
        documents.push(document);
      } catch (failure) {
        if (!(failure instanceof Refusal)) throw failure;
        problems.push(`Nº ${document.numero}, de ${document.nome}: ${failure.message}`);
      }
    }
    const descricao = `Fatura de revenda: ${documents.length === 1 ? "1 documento" : `${documents.length} documentos`}`;
    return {
      documents,
      problems,
      ...(parts.length && { invoice: gatherTitles(context, parts, { origem: INVOICE, origemId: plan.id, descricao }) }),
    };
  });
}
