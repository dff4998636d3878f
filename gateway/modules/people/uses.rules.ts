/** Keeps people who are in use from being deleted: sellers of customers, card acquirers, attendants. */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { livesOn } from "../../core/uses.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { settledAccount } from "../titles/shared/cashback.ts";
import { staffIdsOf } from "./shared/sellers.ts";

// Here both sides are people: a customer's record holds the seller's id at this path, so the
// seller stays while customers still name him.
livesOn({ of: PersonSchema, by: PersonSchema, at: "cliente.vendedorId", words: ["o cliente", "clientes"] });
livesOn({ of: PersonSchema, by: PaymentMethodSchema, at: "adquirenteId", words: ["a forma", "formas de pagamento"] });
livesOn({ of: PersonSchema, by: FrentistaSchema, at: "pessoaId", words: ["o frentista", "frentistas"] });

leavesBehind((context, userId) => {
  // Goes through the staff records, since customers name a person's id and not a user's; without a
  // tied record, the seller of his name is taken.
  const ids = staffIdsOf(context, context.users.get(userId));
  const count = ids.length ? context.records(PersonSchema).count({ match: { "cliente.vendedorId": ids } }) : 0;
  return count ? countText(count, "cliente sem vendedor", "clientes sem vendedor") : "";
});

/**
 * Shared by the rules below through spreading; a key written after the spread wins, as `remedy`
 * does for sales.
 */
const elsewhere = { of: PersonSchema, isElsewhere: true, remedy: "Resolva isso naquela empresa" } as const;
const letters = {
  by: CartaCreditoSchema,
  at: "pessoa.id",
  words: ["a carta de crédito nº", "cartas de crédito a gastar"],
} as const;
livesOn({ ...elsewhere, ...letters, only: [{ fieldName: "situacao", value: "ABERTA" }] });
livesOn({ ...elsewhere, by: ConvenioSchema, at: "pessoaId", words: ["o convênio de", "convênios"] });
livesOn({
  ...elsewhere,
  by: CashbackSchema,
  at: "personId",
  words: ["o cashback de", "contas de cashback"],
  // The balance is worked out by `settledAccount`, so the condition can't be a plain field filter.
  // A missing balance becomes NaN, which is not above zero, and the account then holds nobody.
  where: (account) => Number(settledAccount(account).balance) > 0,
});
/** For so long after his last sale somebody counts as one of the sellers. */
const SELLING_DAYS = 90;
const sellsElsewhere = {
  ...elsewhere,
  by: PedidoSchema,
  at: "vendedor.id",
  remedy: 'Escolha no grupo que a exclusão "Mantém nas outras"',
} as const;
livesOn({
  ...sellsElsewhere,
  words: ["a venda nº", `vendas dos últimos ${SELLING_DAYS} dias`],
  // A getter, so that the limit is worked out at each reading; a plain value would stay at the
  // moment when the module was loaded. Read on day 100, it lets sales closed from day 10 on count.
  get only() {
    const value = new Date(Date.now() - SELLING_DAYS * 86_400_000).toISOString();
    return [{ fieldName: "dataHoraFechamento", fieldType: "DATE_TIME", operator: "GTE", value } as const];
  },
});
const pending = { fieldName: "situacao", value: "PENDENTE" };
// Has no limit of age: a sale that is still pending counts however long ago it was made.
livesOn({ ...sellsElsewhere, words: ["a venda nº", "vendas em aberto"], only: [pending] });
livesOn({ ...elsewhere, by: ContasSchema, at: "pessoaId", words: ["a conta nº", "contas em aberto"], only: [pending] });
livesOn({
  ...elsewhere,
  by: PedidoSchema,
  at: "pessoa.id",
  words: ["o documento nº", "documentos em aberto"],
  // Ignore quotes and carts, which stay open and bind nobody.
  only: [pending, ...["orc", "cart"].map((value) => ({ fieldName: "tipo", value, not: true }))],
});
// A contract whose `recurrenceCreatedId` is filled is left out, so one that has already led to a
// next document doesn't count beside it.
livesOn({
  ...elsewhere,
  by: PedidoSchema,
  at: "pessoa.id",
  words: ["o contrato nº", "contratos em andamento"],
  only: [
    { fieldName: "situacao", value: "FECHADO" },
    { fieldName: "contract.status", value: "CONTRACT_STATUS_ACTIVE" },
    { fieldName: "contract.recurrenceCreatedId", operator: "NULL" },
  ],
  // Compares ISO texts, which sort by time only while both are in UTC and of the same form. A
  // contract without a due date gives an empty text, sorts before any date and doesn't count.
  where: ({ contract }: PedidoJson) => (contract?.recurrenceDueDate ?? "") >= new Date().toISOString(),
});
