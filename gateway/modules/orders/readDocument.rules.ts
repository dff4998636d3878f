/** Reads a customer's document with an AI, and proposes a sales document, which the user checks before it is saved. */
import type { OrdemServicoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { partyOf } from "../../../src/modules/people/shared/party.ts";
import { mapInPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import {
  knownPerson,
  knownProduct,
  knownService,
  type ReadDocument,
  readDocument,
  seesPeople,
  seesProducts,
  unknownPerson,
} from "../ai/shared/documents.ts";
import { listPrice } from "./shared/lines.ts";

/** The machine that the customer wants repaired, if the document mentions one. */
function machineOf(read: ReadDocument["equipamento"]): OrdemServicoJson | undefined {
  if (!Object.values(read ?? {}).some(Boolean)) return undefined;
  const { nome: tipoObjetoNome, marca: marcaNome, modelo, numeroSerie, defeito: defeitoReclamado, acessorios } = read;
  return { tipoObjetoNome, marcaNome, modelo, numeroSerie, defeitoReclamado, acessorios };
}

rule(PedidoToolsService.method.leDocumentoIa, async (request, context) => {
  const { pessoa, itens, observacoes, equipamento, frete, desconto } = await readDocument(context, request);
  const os = machineOf(equipamento);
  if (!itens.length && !os) return { avisos: [] };
  const customer = knownPerson(context, pessoa);
  const unknown: string[] = [];
  const lines = await mapInPortions(itens, (read) => {
    const product = knownProduct(context, read);
    const service = knownService(context, read.nome, product);
    if (!product && !service) unknown.push(read.nome);
    return { read, product, service };
  });
  const services = lines.filter(({ service }) => service);
  const products = lines.filter(({ service }) => !service);
  const avisos = [
    !customer &&
      seesPeople(context) &&
      (pessoa.nome
        ? unknownPerson(context, pessoa, `"${pessoa.nome}" não está no cadastro de clientes.`)
        : "O documento não diz quem é o cliente."),
    unknown.length && seesProducts(context) && `Sem produto no cadastro: ${unknown.join(", ")}.`,
  ].filter((text): text is string => Boolean(text));
  const { nome, cpfCnpj, telefone, email } = pessoa;
  const party = customer ? partyOf(customer) : { nome, cpfCnpj, telefone, email };
  return {
    pedido: {
      pessoa: party,
      obs: observacoes,
      valorFrete: frete,
      descontoValor: desconto,
      os,
      produtos: products.map(({ read, product }) => ({
        produtoId: product?.id ?? "",
        nome: product?.nome ?? read.nome,
        un: product?.un || read.unidade || "UN",
        quantidade: read.quantidade || 1,
        // Without a price in the document, use the customer's list price.
        valorUnitario: read.valor || (product ? listPrice(context, { pessoa: party }, product) : 0),
      })),
      servicos: services.map(({ read, service }) => ({
        servicoId: service!.id,
        servicoNome: service!.nome,
        un: service!.un || "UN",
        quantidade: read.quantidade || 1,
        valorUnitario: read.valor || service!.valorUnitario,
      })),
    },
    avisos,
    nomesLidos: [...products, ...services].map(({ read }) => read.nome),
  };
});
