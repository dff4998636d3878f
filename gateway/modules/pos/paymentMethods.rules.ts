/** Payment methods: what lists ask of them, and copies. */
import { PaymentMethodSchema, PaymentMethodService } from "#schema/PaymentMethod/payment_method_pb.js";
import { rule } from "../../core/rules.ts";

rule(PaymentMethodService.method.listPaymentMethod, ({ disponivelVenda, checkoutAvailable, ...request }, _context, generic) => {
  const flags = [disponivelVenda && "disponivelVenda", checkoutAvailable && "disponivelCheckout"].filter((flag) => flag !== false && flag !== undefined);
  const conditions = flags.map((fieldName) => ({ fieldName, value: "true" }));
  return generic({ ...request, filter: { ...request.filter, conditions: [...(request.filter?.conditions ?? []), ...conditions] } });
});

rule(PaymentMethodService.method.clonePaymentMethod, ({ id = "" }, context) => {
  const records = context.records(PaymentMethodSchema);
  const { id: _1, padrao: _2, createdAt: _3, ...copy } = records.get(id);
  return { paymentMethod: records.create({ ...copy, nome: `${copy.nome} (cópia)`.slice(0, 50) }) };
});
