/*
 * Describes money accounts once, in accountFields, and uses that for both the CRUD base and the
 * grid, which picks name, kind and balance. The balance cell is markup made here, with a mark
 * before the amount of the sales account. New, copied and received accounts are each prepared by
 * their own override, so that the nested parts exist and opening balances are not copied.
 */
import { CaixaService as calls } from "#schema/caixa/caixa_calls.js";
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";

const accountKinds = [
  { value: "TIPO_CAIXA_DINHEIRO", label: "Dinheiro", text: "Dinheiro: gaveta ou cofre" },
  { value: "TIPO_CAIXA_BANCO", label: "Banco", text: "Conta em banco" },
  { value: "TIPO_CAIXA_CARTAO", label: "Cartão", text: "Cartão da empresa" },
];

export const currencies = [
  { value: "BRL", label: "Real", text: "Real" },
  { value: "USD", label: "Dólar", text: "Dólar" },
];

/** Of the account of sales, which holds cards and debts until they are paid. */
export const includesOwed = "Inclui o que ainda está a receber, como cartões e boletos.";

export const accountFields = {
  [OF]: "caixa.Caixa",
  nome: { caption: "Nome" },
  tipo: { caption: "Tipo", options: accountKinds },
  saldo: { caption: "Saldo", type: "currency" },
  saldoInicial: { caption: "Saldo inicial", type: "currency" },
  dataSaldoInicial: { caption: "No começo do dia", type: "date" },
  tipoMoeda: { caption: "Moeda", options: currencies },
  monthlyBudget: { caption: "Orçamento por mês", type: "currency" },
  inativo: { caption: "Inativa", type: "boolean" },
} satisfies Fields<CaixaJson>;

/**
 * includesOwed goes into the title attribute as it stands, so its text must not contain a double
 * quote.
 */
const owedMark = `<i class="ri-file-list-3-line" style="color: var(--success)" title="${includesOwed}"></i> `;

/** Where the company's money is held. */
export class CaixaService extends BaseCrudService<CaixaJson> {
  constructor() {
    super({
      calls,
      entityKey: "caixa",
      fields: accountFields,
      findGridColumns: gridColumns(accountFields, {
        nome: { width: "*", minWidth: 200 },
        tipo: { width: 160 },
        saldo: {
          width: 140,
          // The account is recognised by its exact name, so under another name it would lose the
          // mark. Only the amount is escaped; escaping the whole would show the icon's tags as
          // text.
          cellTemplate: (_cell: HTMLElement, { data }: { data: CaixaJson }) =>
            (data.nome === "VENDAS" ? owedMark : "") + escapeHtml(formataDinheiro(data.saldo, data.tipoMoeda)),
        },
      }),
    });
  }

  override getModel(): CaixaJson {
    // bankAccount and card are both present whatever the kind, so changing tipo on a new account
    // does not leave a form without the object it writes to.
    return {
      nome: "",
      tipo: "TIPO_CAIXA_DINHEIRO",
      tipoMoeda: "BRL",
      bankAccount: {},
      card: {},
      monthlyBudgetOverrides: [],
    };
  }

  /** The money stays in the account that was copied. */
  override cloneRecord(): void {
    // Has to run first, so that the opening balance and its date are cleared on the copy and not
    // on the account it came from.
    super.cloneRecord();
    Object.assign(this.record, { saldoInicial: undefined, dataSaldoInicial: undefined });
  }

  override setModel(account: CaixaJson): void {
    // A message that was never set is absent from the JSON. Existing details are kept, and only a
    // missing part becomes an empty object.
    account.bankAccount ??= {};
    account.card ??= {};
  }
}
