/** Payment methods: what lists ask of them, and copies. */
import { PaymentMethodSchema, PaymentMethodService, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../core/context.ts";
import { publicAddress } from "../../core/pages.ts";
import { rule } from "../../core/rules.ts";

/** Gateways that send notices, and where they do. */
const notices = ["cielo", "paghiper", "pagarme", "brazilpays", "gerencianet"];

function withNotices(method: PaymentMethodJson): PaymentMethodJson {
  const gateway = method.integration?.gateway?.toLowerCase() ?? "";
  const gatewayWebhookUrl = notices.includes(gateway) ? publicAddress(`/api/public/gateways/${gateway}`) : "";
  return method.integration ? { ...method, integration: { ...method.integration, gatewayWebhookUrl } } : method;
}

const { getPaymentMethod, createPaymentMethod, updatePaymentMethod } = PaymentMethodService.method;
for (const method of [getPaymentMethod, createPaymentMethod, updatePaymentMethod]) {
  rule(method as typeof getPaymentMethod, (request, _context, generic) => {
    const { paymentMethod } = generic(request);
    return { paymentMethod: paymentMethod && withNotices(paymentMethod) };
  });
}

/** Nobody can sell without a way to be paid: a company that has none gets the usual ones when it first looks for them. */
function makeUsualMethods(context: Context): void {
  const records = context.records(PaymentMethodSchema);
  if (records.exists()) return;
  const usual: PaymentMethodJson[] = [
    { nome: "Dinheiro", tipoPagamento: "DINHEIRO", padrao: true },
    { nome: "Pix", tipoPagamento: "PIX" },
    { nome: "Cartão de débito", tipoPagamento: "CARTAO DEBITO" },
    { nome: "Cartão de crédito", tipoPagamento: "CARTAO CREDITO" },
  ];
  context.transaction(() => usual.forEach((method) => records.create({ disponivelVenda: true, ...method })));
}

rule(PaymentMethodService.method.listPaymentMethod, ({ disponivelVenda, checkoutAvailable, ...request }, context, generic) => {
  makeUsualMethods(context);
  const flags = [disponivelVenda && "disponivelVenda", checkoutAvailable && "disponivelCheckout"].filter((flag) => flag !== false && flag !== undefined);
  const conditions = flags.map((fieldName) => ({ fieldName, value: "true" }));
  const { paymentMethodList = [], ...answer } = generic({ ...request, filter: { ...request.filter, conditions: [...(request.filter?.conditions ?? []), ...conditions] } });
  return { ...answer, paymentMethodList: paymentMethodList.map(withNotices) };
});

rule(PaymentMethodService.method.clonePaymentMethod, ({ id = "" }, context) => {
  const records = context.records(PaymentMethodSchema);
  const { id: _1, padrao: _2, createdAt: _3, ...copy } = records.get(id);
  return { paymentMethod: records.create({ ...copy, nome: `${copy.nome} (cópia)`.slice(0, 50) }) };
});
