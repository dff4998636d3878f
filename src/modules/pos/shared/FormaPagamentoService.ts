import { PaymentMethodService as calls } from "#schema/PaymentMethod/payment_method_calls.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/** The ways in which a sale can be paid. */
export class FormaPagamentoService extends BaseCrudService<PaymentMethodJson> {
  constructor() {
    super({
      calls: { list: calls.listPaymentMethod, get: calls.getPaymentMethod, create: calls.createPaymentMethod, update: calls.updatePaymentMethod, delete: calls.deletePaymentMethod },
      entityKey: "paymentMethod",
      filterModule: "formapagamento",
      findGridColumns: [
        { name: "nome", caption: "Nome", width: "*", minWidth: 200 },
        { name: "tipoPagamento", caption: "Tipo de Pagamento", width: 200 },
        { name: "integration.gateway", caption: "Integração", width: 160 },
      ],
    });
  }

  async formasPagamentoDisponivelVenda(): Promise<PaymentMethodJson[]> {
    // The company's usual one comes first.
    const orderBy = [{ fieldName: "padrao", direction: "DESC" as const }, { fieldName: "nome" }];
    return (await this.call(calls.listPaymentMethod, { disponivelVenda: true, filter: { limit: 200, orderBy } })).paymentMethodList ?? [];
  }
}
