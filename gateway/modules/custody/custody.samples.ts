/** The machines that cafés have on loan with their coffee. */
import { CustodiaSchema, type CustodiaStatusJson } from "#schema/custodia/custodia_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

export const after = ["contracts"];

/**
 * Handed out by position: the seventh contract starts over at the first entry. Four of the six are
 * ATIVA, so with six contracts or more most pieces are still out.
 */
const states: CustodiaStatusJson[] = [
  "CUSTODIA_STATUS_ATIVA",
  "CUSTODIA_STATUS_ATIVA",
  "CUSTODIA_STATUS_ATIVA",
  "CUSTODIA_STATUS_DEVOLVIDA",
  "CUSTODIA_STATUS_ATIVA",
  "CUSTODIA_STATUS_DANIFICADA",
];
/**
 * Extra fields for the pieces that are no longer out. ATIVA has no entry, and spreading undefined
 * into the record adds nothing.
 */
const ends: Partial<Record<CustodiaStatusJson, object>> = {
  CUSTODIA_STATUS_DEVOLVIDA: { condicaoDevolucao: "Funcionando" },
  CUSTODIA_STATUS_DANIFICADA: { motivoBaixa: "Caiu da bancada" },
};

const sample: Sample = (context) => {
  const records = context.records(CustodiaSchema);
  // Contracts with a renewalNumber are left out, so a later cycle of a contract makes no second
  // record for the same machine.
  const firsts = context
    .records(PedidoSchema)
    .list({ match: { tipo: "TIPO_CONTRACT" } })
    .filter(({ contract, produtos = [] }) => !contract?.renewalNumber && produtos.some(({ comodato }) => comodato));
  firsts.forEach(({ id, numero, pessoa = {}, produtos = [], contract }, index) => {
    // The filter above has made sure that there is such a line. Further lent lines of the same
    // contract get no record.
    const line = produtos.find(({ comodato }) => comodato)!;
    const status = states[index % states.length]!;
    records.create({
      numero: records.nextNumber("numero", {}),
      status,
      ...ends[status],
      itemId: line.id,
      produtoId: line.produtoId,
      produtoNome: line.nome,
      quantidade: 1,
      valorReposicao: Number(line.valorReposicao),
      clienteId: pessoa.id,
      clienteNome: pessoa.nome,
      clienteCpfCnpj: pessoa.cpfCnpj,
      clienteTelefone: pessoa.telefone,
      clienteEmail: pessoa.email,
      clienteEndEndereco: pessoa.endEndereco,
      clienteEndNumero: pessoa.endNumero,
      clienteEndCidade: pessoa.endCidade,
      clienteEndUf: pessoa.endUf,
      contratoId: id,
      contratoNumero: numero,
      contratoNumeroExterno: contract?.number,
      origemTipo: "TIPO_CONTRACT",
      entregueEm: contract?.startDate,
    });
  });
};
export default sample;
