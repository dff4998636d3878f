/** Accounts and payment methods in use cannot be deleted, or money would go to another account. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: CaixaSchema, by: PaymentMethodSchema, at: "caixaId", words: ["a forma", "formas de pagamento"] });
livesOn({ of: CaixaSchema, by: CarteiraSchema, at: "contaCaixaId", words: ["a carteira", "carteiras de cobrança"] });
livesOn({ of: PaymentMethodSchema, by: ConvenioSchema, at: "formaPagamentoId", words: ["o convênio de", "convênios"] });
