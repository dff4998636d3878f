/** Payment methods: what lists ask of them, and copies. */
import {
  PaymentMethodSchema,
  PaymentMethodService,
  type PaymentMethodJson,
} from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../core/context.ts";
import { publicAddress } from "../../core/pages.ts";
import { rule } from "../../core/rules.ts";
import { replaceExamples } from "../../core/samples/examples.ts";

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

const usualMethods: PaymentMethodJson[] = [
  { nome: "Dinheiro", tipoPagamento: "DINHEIRO", padrao: true },
  { nome: "Pix", tipoPagamento: "PIX" },
  { nome: "Cartão de débito", tipoPagamento: "CARTAO DEBITO" },
  { nome: "Cartão de crédito", tipoPagamento: "CARTAO CREDITO" },
];

function addUsualMethods(context: Context): void {
  const records = context.records(PaymentMethodSchema);
  const missing = usualMethods.filter(({ tipoPagamento }) => !records.exists({ match: { tipoPagamento } }));
  for (const method of missing) records.create({ disponivelVenda: true, ...method });
}
// Those of the examples that were used stay; a shop that only tried cash takes cards as well.
replaceExamples(addUsualMethods);

/** Nobody can sell without a way to be paid: a company that has none gets the usual ones when it first looks for them. */
function makeUsualMethods(context: Context): void {
  if (!context.records(PaymentMethodSchema).exists()) context.transaction(() => addUsualMethods(context));
}

rule(
  PaymentMethodService.method.listPaymentMethod,
  ({ disponivelVenda, checkoutAvailable, ...request }, context, generic) => {
    makeUsualMethods(context);
    const flags = [disponivelVenda && "disponivelVenda", checkoutAvailable && "disponivelCheckout"].filter(
      (flag) => flag !== false && flag !== undefined,
    );
    const conditions = flags.map((fieldName) => ({ fieldName, value: "true" }));
    const { paymentMethodList = [], ...answer } = generic({
      ...request,
      filter: { ...request.filter, conditions: [...(request.filter?.conditions ?? []), ...conditions] },
    });
    return { ...answer, paymentMethodList: paymentMethodList.map(withNotices) };
  },
);

rule(PaymentMethodService.method.clonePaymentMethod, ({ id = "" }, context) => {
  const records = context.records(PaymentMethodSchema);
  const { id: _1, padrao: _2, createdAt: _3, ...copy } = records.get(id);
  return { paymentMethod: records.create({ ...copy, nome: `${copy.nome} (cópia)`.slice(0, 50) }) };
});
