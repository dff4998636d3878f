/** Accounts, cost centres and payment methods, whose names are copied to what is booked on them. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { bearsName } from "../../core/names.ts";

// Titles and movements keep both names under the same members, so one loop declares four of the
// links. In each link "of" is the register that owns the name, "by" the record that carries a
// copy, "at" the path to the id in that record, and "name" the member for the copy.
for (const by of [ContasSchema, MovimentoCaixaSchema]) {
  bearsName({ of: PlanoContaSchema, by, at: "planoContaId", name: "planoContaNome" });
  bearsName({ of: CentroCustoSchema, by, at: "centroCustoId", name: "centroCustoNome" });
}
bearsName({ of: CaixaSchema, by: PaymentMethodSchema, at: "caixaId", name: "caixaNome" });
bearsName({ of: CaixaSchema, by: CarteiraSchema, at: "contaCaixaId", name: "contaCaixaNome" });
// A title names an account in two places, the usual payment method and the payments themselves, so
// it needs a link for each path. The "[*]" stands for every element of the list.
bearsName({ of: CaixaSchema, by: ContasSchema, at: "formaPagamentoPadrao.caixaId", name: "caixaNome" });
bearsName({ of: CaixaSchema, by: ContasSchema, at: "pagamentos[*].caixaId", name: "caixaNome" });
bearsName({ of: CaixaSchema, by: PedidoSchema, at: "pagamentos[*].caixaId", name: "caixaNome" });
// Movements keep the id of the account in "caixa", not in "caixaId" as payments do.
bearsName({ of: CaixaSchema, by: MovimentoCaixaSchema, at: "caixa", name: "caixaNome" });
bearsName({
  of: PaymentMethodSchema,
  by: ContasSchema,
  at: "formaPagamentoPadrao.formaPagamentoId",
  name: "formaPagamentoNome",
});
bearsName({ of: PaymentMethodSchema, by: ConvenioSchema, at: "formaPagamentoId", name: "formaPagamentoNome" });
