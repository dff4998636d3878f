/** A customer's wish, read by an AI, as a proposal that the user looks at before anything is written. */
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { partyOf } from "../../../src/modules/people/shared/party.ts";
import { parentOf } from "../products/shared/prices.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import { rule } from "../../core/rules.ts";
import {
  knownPerson,
  knownProduct,
  readDocument,
  seesPeople,
  seesProducts,
  unknownPerson,
} from "../ai/shared/documents.ts";

rule(PedidoToolsService.method.leDocumentoIa, async (request, context) => {
  const { pessoa, itens, observacoes, frete, desconto } = await readDocument(context, request);
  if (!itens.length) return { avisos: [] };
  const customer = knownPerson(context, pessoa);
  const unknown: string[] = [];
  const produtos = itens.map(({ nome, codigo, unidade, quantidade, valor }) => {
    const product = knownProduct(context, { nome, codigo });
    if (!product) unknown.push(nome);
    // The company's own price counts where the customer names none.
    const valorUnitario = valor || (product ? precoDeVenda(product, "avista", parentOf(context, product)) : 0);
    return {
      produtoId: product?.id ?? "",
      nome: product?.nome ?? nome,
      un: product?.un || unidade || "UN",
      quantidade: quantidade || 1,
      valorUnitario,
    };
  });
  const avisos = [
    !customer &&
      seesPeople(context) &&
      (pessoa.nome
        ? unknownPerson(context, pessoa, `"${pessoa.nome}" não está no cadastro de clientes.`)
        : "O documento não diz quem é o cliente."),
    unknown.length && seesProducts(context) && `Sem produto no cadastro: ${unknown.join(", ")}.`,
  ].filter((text): text is string => Boolean(text));
  const { nome, cpfCnpj, telefone, email } = pessoa;
  return {
    pedido: {
      pessoa: customer ? partyOf(customer) : { nome, cpfCnpj, telefone, email },
      obs: observacoes,
      valorFrete: frete,
      descontoValor: desconto,
      produtos,
    },
    avisos,
    nomesLidos: itens.map(({ nome }) => nome),
  };
});
