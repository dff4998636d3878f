import { PaymentMethodService as calls } from "#schema/PaymentMethod/payment_method_calls.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { ListPaymentMethodRequestJson, PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";
import { paymentMethodFields } from "./paymentMethodFields";
import { completePaymentMethod, gateways, newPaymentMethod } from "./paymentMethods";

const flags = { disponivelCheckout: "checkoutAvailable", disponivelVenda: "disponivelVenda" } as const;
const isFlag = (name = ""): name is keyof typeof flags => name in flags;
const isTrue = (value: unknown) => String(value).toLowerCase() === "true";
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

/** The ways in which a sale can be paid. */
export class FormaPagamentoService extends BaseCrudService<PaymentMethodJson> {
  filterModel = { main: "", tipoPagamento: "", disponivelCheckout: "", disponivelVenda: "" };
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls: {
        list: calls.listPaymentMethod,
        get: calls.getPaymentMethod,
        create: calls.createPaymentMethod,
        update: calls.updatePaymentMethod,
        delete: calls.deletePaymentMethod,
      },
      entityKey: "paymentMethod",
      filterModule: "formapagamento",
      fields: paymentMethodFields,
      findGridColumns: gridColumns(paymentMethodFields, {
        nome: { width: "*", minWidth: 200 },
        tipoPagamento: { width: 200 },
        "integration.gateway": {
          width: 160,
          calculateCellValue: ({ integration: { gateway = "" } = {} }: PaymentMethodJson) =>
            gateway && (gateways.find(({ value }) => value === gateway)?.text ?? gateway),
        },
      }),
      findFilters: [],
    });
    this.setRecord();
  }

  override getModel(): PaymentMethodJson {
    return newPaymentMethod();
  }

  override setModel(method?: PaymentMethodJson): void {
    if (method) completePaymentMethod(method);
  }

  /** Availability is asked through the request's flags, and its absence through a condition. */
  override buildListRequest(params: ListParams): ListPaymentMethodRequestJson {
    const request: ListPaymentMethodRequestJson = {};
    const conditions: FilterConditionJson[] = [];
    const ask = (name: keyof typeof flags, value: unknown) => {
      if (isTrue(value)) request[flags[name]] = true;
      else conditions.push({ fieldName: name, operator: "EQUALS", value: "false" });
    };
    for (const condition of (params.conditions ?? []) as FilterConditionJson[]) {
      if (isFlag(condition.fieldName)) ask(condition.fieldName, condition.value);
      else if (condition.fieldName) conditions.push(condition);
    }
    if (isGiven(params.checkoutAvailable)) request.checkoutAvailable = Boolean(params.checkoutAvailable);
    for (const name of ["disponivelCheckout", "disponivelVenda"] as const)
      if (isGiven(params[name])) ask(name, params[name]);
    if (params.tipoPagamento)
      conditions.push({ fieldName: "tipoPagamento", operator: "EQUALS", value: String(params.tipoPagamento) });
    const { main, orderBy, limit, page, ids, orConditions } = params;
    return {
      ...request,
      ...(ids && { ids }),
      filter: Object.fromEntries(
        Object.entries({
          main,
          conditions: conditions.length && conditions,
          orConditions,
          orderBy,
          limit,
          page,
        }).filter(([, value]) => value),
      ),
    };
  }

  private async listed(what: string, request: ListPaymentMethodRequestJson): Promise<PaymentMethodJson[]> {
    try {
      return (await this.call(calls.listPaymentMethod, request)).paymentMethodList ?? [];
    } catch (failure) {
      console.error(what, failure);
      throw failure;
    }
  }

  override crudList(params: ListParams = {}): Promise<PaymentMethodJson[]> {
    return this.listed("Erro ao listar formas de pagamento:", this.buildListRequest(params));
  }

  async formasPagamentoDisponivelVenda(): Promise<PaymentMethodJson[]> {
    const orderBy = [{ fieldName: "padrao", direction: "DESC" as const }, { fieldName: "nome" }];
    const methods = await this.listed("Erro ao buscar formas de pagamento disponíveis para venda:", {
      disponivelVenda: true,
      filter: { limit: 200, orderBy },
    });
    // The company's usual one comes first, else cash: the first field gets what the cashier types.
    const isCash = ({ tipoPagamento }: PaymentMethodJson) => tipoPagamento === "DINHEIRO";
    return methods[0]?.padrao ? methods : [...methods.filter(isCash), ...methods.filter((method) => !isCash(method))];
  }

  async formasPagamentoDisponivelCheckout(): Promise<{ text: string; value: string }[]> {
    const methods = await this.listed("Erro ao buscar formas de pagamento disponíveis para checkout:", {
      filter: { limit: 500 },
    });
    return methods
      .filter(({ disponivelCheckout, integration }) => disponivelCheckout || integration?.id)
      .map(({ id, nome }) => ({ text: nome ?? "", value: id ?? "" }));
  }

  async clonaFormaPagamento(): Promise<PaymentMethodJson> {
    const { id } = this.record;
    return (await this.call(calls.clonePaymentMethod, { id }, { once: this.once.of("copy", id) })).paymentMethod!;
  }
}
