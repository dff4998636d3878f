/** Accounts and payment methods in use cannot be deleted, or money would go to another account. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: CaixaSchema, by: PaymentMethodSchema, at: "caixaId", words: ["a forma", "formas de pagamento"] });
livesOn({ of: CaixaSchema, by: CarteiraSchema, at: "contaCaixaId", words: ["a carteira", "carteiras de cobrança"] });
livesOn({ of: PaymentMethodSchema, by: ConvenioSchema, at: "formaPagamentoId", words: ["o convênio de", "convênios"] });

// A title that settles itself would take its money from elsewhere.
const planned = {
  by: ContasSchema,
  words: ["a conta nº", "contas em aberto"] as const,
  only: [{ fieldName: "situacao", value: "PENDENTE" }],
};
livesOn({ ...planned, of: CaixaSchema, at: "formaPagamentoPadrao.caixaId" });
livesOn({ ...planned, of: PaymentMethodSchema, at: "formaPagamentoPadrao.formaPagamentoId" });
