/** Who is credited: customers bring their sales to their seller, cards to their acquirer, fill-ups to their attendant. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { FrentistaSchema } from "#schema/frentista/frentista_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: PersonSchema, by: PersonSchema, at: "cliente.vendedorId", words: ["o cliente", "clientes"] });
livesOn({ of: PersonSchema, by: PaymentMethodSchema, at: "adquirenteId", words: ["a forma", "formas de pagamento"] });
livesOn({ of: PersonSchema, by: FrentistaSchema, at: "pessoaId", words: ["o frentista", "frentistas"] });

const open = { of: PersonSchema, only: [{ fieldName: "situacao", value: "PENDENTE" }], isElsewhere: true } as const;
const remedy = "Resolva isso naquela empresa";
livesOn({ ...open, by: ContasSchema, at: "pessoaId", words: ["a conta nº", "contas em aberto"], remedy });
livesOn({ ...open, by: PedidoSchema, at: "pessoa.id", words: ["o documento nº", "documentos em aberto"], remedy });
