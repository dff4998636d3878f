/** Keeps people who are in use from being deleted: sellers of customers, card acquirers, attendants. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: PersonSchema, by: PersonSchema, at: "cliente.vendedorId", words: ["o cliente", "clientes"] });
livesOn({ of: PersonSchema, by: PaymentMethodSchema, at: "adquirenteId", words: ["a forma", "formas de pagamento"] });
livesOn({ of: PersonSchema, by: FrentistaSchema, at: "pessoaId", words: ["o frentista", "frentistas"] });

const elsewhere = { of: PersonSchema, isElsewhere: true, remedy: "Resolva isso naquela empresa" } as const;
const pending = { fieldName: "situacao", value: "PENDENTE" };
livesOn({ ...elsewhere, by: ContasSchema, at: "pessoaId", words: ["a conta nº", "contas em aberto"], only: [pending] });
livesOn({
  ...elsewhere,
  by: PedidoSchema,
  at: "pessoa.id",
  words: ["o documento nº", "documentos em aberto"],
  // Ignore quotes and carts, which stay open and bind nobody.
  only: [pending, ...["orc", "cart"].map((value) => ({ fieldName: "tipo", value, not: true }))],
});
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
  where: ({ contract }: PedidoJson) => (contract?.recurrenceDueDate ?? "") >= new Date().toISOString(),
});
