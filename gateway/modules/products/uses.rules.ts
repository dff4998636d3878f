/** What products, prices and recipes live on. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: CategoriaSchema, by: ProdutoSchema, at: "categoriaId", words: ["o produto", "produtos"] });
livesOn({ of: CategoriaSchema, by: ServicoSchema, at: "categoriaId", words: ["o serviço", "serviços"] });
livesOn({ of: CategoriaSchema, by: DescontoSchema, at: "itens[*].categoriaId", words: ["o desconto", "descontos"] });

livesOn({
  of: GrupoPessoaSchema,
  by: TabelaPrecoSchema,
  at: "grupos[*].grupoId",
  words: ["a tabela", "tabelas de preço"],
});
livesOn({ of: GrupoPessoaSchema, by: DescontoSchema, at: "grupoId", words: ["o desconto", "descontos"] });

const open = [{ fieldName: "situacao", value: "PENDENTE" }];
livesOn({
  of: TabelaPrecoSchema,
  by: PedidoSchema,
  at: "tabelaPreco",
  words: ["a venda nº", "vendas em aberto"],
  only: open,
});
livesOn({
  of: TabelaPrecoSchema,
  by: PaymentMethodSchema,
  at: "tabelaPreco",
  words: ["a forma", "formas de pagamento"],
});

livesOn({
  of: ProdutoSchema,
  by: ProdutoSchema,
  at: "composicao[*].itemId",
  words: ["a composição de", "composições"],
});
livesOn({ of: ProdutoSchema, by: TanqueSchema, at: "produtoId", words: ["o tanque", "tanques"] });
