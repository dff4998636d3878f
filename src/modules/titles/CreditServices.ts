/*
 * Serves two kinds of customer credit, the credit letter and the cashback account, as CRUD
 * services over the generated server calls. Each hands its calls, field captions and grid columns
 * to BaseCrudService and adds the operations that go beyond plain editing. Where an operation
 * changes a balance, the record in the server's answer goes to mergeRecord, so the new balance is
 * never computed here. Registering a use or a credit also takes a once key, which the caller has
 * to supply.
 */
import { CartaCreditoService as letterCalls } from "#schema/cartacredito/carta_credito_calls.js";
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { CashbackService as cashbackCalls } from "#schema/contacashback/conta_cashback_calls.js";
import type { CashbackJson, CashbackTransactionJson } from "#schema/contacashback/conta_cashback_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { formataDinheiro } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";

export const letterStates = [
  { value: "ABERTA", label: "Com saldo" },
  { value: "UTILIZADA", label: "Usada" },
  { value: "CANCELADA", label: "Cancelada" },
];

/**
 * The satisfies clause checks the entries against the letter's JSON type while keeping the
 * object's own narrow type.
 */
export const letterFields = {
  [OF]: "cartacredito.CartaCredito",
  numero: { caption: "Nº", type: "number" },
  codigo: { caption: "Código" },
  "pessoa.nome": { caption: "Cliente" },
  valor: { caption: "Valor", type: "currency" },
  saldo: { caption: "Saldo", type: "currency" },
  situacao: { caption: "Situação", options: letterStates },
  createdAt: { caption: "Emissão", type: "date" },
  obs: { caption: "Observação" },
} satisfies Fields<CartaCreditoJson>;

/** What the company owes a customer, to be spent in later payments. */
export class CartaCreditoService extends BaseCrudService<CartaCreditoJson> {
  constructor() {
    super({
      calls: letterCalls,
      entityKey: "cartaCredito",
      fields: letterFields,
      findGridColumns: gridColumns(letterFields, {
        numero: { width: 70, minWidth: 70, alignment: "left" },
        codigo: { width: 130 },
        "pessoa.nome": { width: "*", minWidth: 200, openRecordLink: true },
        createdAt: { width: 110 },
        valor: { width: 120 },
        saldo: { width: 120, onCard: true },
        situacao: { width: 120, onCard: true },
      }),
    });
  }

  override getModel(): CartaCreditoJson {
    // The person starts as an empty object, so that the nested field "pessoa.nome" has a parent to
    // be read from and written to.
    return { pessoa: {}, obs: "" };
  }

  override setModel(letter: CartaCreditoJson): void {
    // Changes the letter in place: one without a person gets the same empty object as a new
    // letter, and an existing person stays.
    letter.pessoa ??= {};
  }

  /**
   * Looks at the first letter alone; an empty list falls back to the defaults and gives no
   * warning.
   */
  override deleteWarning = ([letter]: CartaCreditoJson[]): string => {
    const { valor = 0, saldo = 0, formaPagamentoId } = letter ?? {};
    // The order of the cases matters, since each relies on the ones before. With a payment form,
    // valor 100 and saldo 100 mean that nothing was spent and the 100 are refunded; saldo 40 means
    // that 60 were used and the remaining 40 become a bill to pay. Without a payment form no money
    // is given back, so the text speaks of a loss whatever was spent.
    if (!saldo) return "";
    if (!formaPagamentoId) return `O cliente perde os ${formataDinheiro(saldo)} de saldo.`;
    if (saldo >= valor) return `Os ${formataDinheiro(saldo)} recebidos por ela são estornados: devolva-os ao cliente.`;
    return `O que o cliente já usou fica. Os ${formataDinheiro(saldo)} que sobraram viram uma conta a pagar a ele.`;
  };

  async imprimir(ids: string[]): Promise<string> {
    // An answer without data becomes an empty string, so the caller gets text in either case.
    return (await this.call(letterCalls.print, { ids })).response?.data ?? "";
  }

  async registraUtilizacao(id: string, valor: number, once: OnceKey): Promise<void> {
    const { cartaCredito } = await this.call(letterCalls.registraUtilizacao, { id, valor }, { once });
    // An answer without a letter leaves the record as it was.
    if (cartaCredito) this.mergeRecord(cartaCredito);
  }
}

const cashbackFields = {
  personName: { caption: "Cliente" },
  balance: { caption: "Disponível", type: "currency" },
  pending: { caption: "A liberar", type: "currency" },
  expiring: { caption: "Vence em 30 dias", type: "currency" },
  nextExpiration: { caption: "Próximo vencimento", type: "date" },
} satisfies Fields<CashbackJson>;

/** What customers earn with their purchases. */
export class ContaCashbackService extends BaseCrudService<CashbackJson> {
  constructor() {
    super({
      calls: cashbackCalls,
      entityKey: "cashback",
      fields: cashbackFields,
      findGridColumns: gridColumns(cashbackFields, {
        personName: { width: "*", minWidth: 220 },
        balance: { width: 130, onCard: true },
        pending: { width: 130 },
        expiring: { width: 150 },
        nextExpiration: { width: 150 },
      }),
    });
  }

  override getModel(): CashbackJson {
    return { personId: "", personName: "" };
  }

  /** Credits or spends, and shows the account as it then stands. */
  async move(kind: "credit" | "use", cashbackTransaction: CashbackTransactionJson, once: OnceKey): Promise<void> {
    // Both calls take the same payload and answer with the account, so the kind decides nothing
    // but the call.
    const method = kind === "credit" ? cashbackCalls.registerCashback : cashbackCalls.registerUsage;
    const { cashback } = await this.call(method, { cashbackTransaction }, { once });
    if (cashback) this.mergeRecord(cashback);
  }

  /** Takes one credit back; a second call finds it cancelled. */
  async cancelCredit(creditId: string, description: string): Promise<void> {
    // The person comes from the open record, not from the caller, so the account must be loaded
    // before a credit of it is cancelled.
    const { personId } = this.record;
    const { cashback } = await this.call(cashbackCalls.cancelCashback, {
      cashbackTransaction: { personId, creditId, description },
    });
    if (cashback) this.mergeRecord(cashback);
  }
}
