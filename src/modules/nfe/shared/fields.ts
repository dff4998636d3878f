/*
 * Gives captions to the fields of a note and of the records inside it, one table for each record
 * type, with the record's name under OF. Keys are paths from that record: a dot steps into an
 * object and [*] stands for any entry of a list. Because of "satisfies", the compiler checks a
 * table against its record while its exact keys stay known to whoever imports it. A renamed field
 * therefore has to be renamed here too.
 */
import type { TributacaoItensJson } from "#schema/nfe/service_pb.js";
import type { NfeJson, NfeDuplicataJson, ReferenciaModelJson, NfeVolumeJson } from "#schema/nfe/nfe_pb.js";
import type { NfeProdutoJson, ItemRastroJson, ImpostoIcmsJson } from "#schema/nfe/item_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/** What the fields of notes are called, whether they come in or go out. */
export const noteFields = {
  [OF]: "nfe.Nfe",
  situacao: { caption: "Situação" },
  numero: { caption: "Número", type: "number" },
  serie: { caption: "Série", type: "number" },
  formaEmissaoDescricao: { caption: "Forma Emissão" },
  naturezaOperacao: { caption: "Natureza da operação" },
  tipoOperacao: { caption: "Operação" },
  finalidadeEmissao: { caption: "Finalidade" },
  tipoNotaCredito: { caption: "Tipo da nota de crédito" },
  tipoNotaDebito: { caption: "Tipo da nota de débito" },
  dataHoraEmissao: { caption: "Data/Hora Emissão", type: "datetime" },
  dataHoraSaida: { caption: "Saída da mercadoria", type: "datetime" },
  entradaDataHoraAceiteRejeicao: { caption: "Data/Hora Aceite/Rejeição", type: "datetime" },

  pessoa: { caption: "Pessoa" },
  "pessoa.id": { caption: "Pessoa", lookup: { screen: "Person", name: "name" } },
  "pessoa.nome": { caption: "Nome" },
  "pessoa.cpfCnpj": { caption: "CPF/CNPJ" },
  "pessoa.ie": { caption: "Número da IE" },
  "pessoa.revenda": { caption: "Compra para revender" },
  "pessoa.telefone": { caption: "Telefone" },
  "pessoa.email": { caption: "E-mail" },

  produtos: { caption: "Produtos" },
  "produtos[*].produtoNomeNfe": { caption: "Produto" },
  "produtos[*].cfop": { caption: "CFOP" },
  pagamentos: { caption: "Forma de Pagamento" },
  total: { caption: "Total", type: "currency" },
  descontoValor: { caption: "Desconto (R$)", type: "currency" },
  descontoPercentual: { caption: "Desconto %", type: "%" },
  valorFrete: { caption: "Frete", type: "currency" },
  valorSeguro: { caption: "Seguro", type: "currency" },
  valorOutrasDespesas: { caption: "Outras despesas", type: "currency" },
  obs: { caption: "Informações complementares" },

  "compra.notaEmpenho": { caption: "Nota de empenho" },
  "compra.pedido": { caption: "Pedido de compra" },
  "compra.contrato": { caption: "Contrato" },
  transpNome: { caption: "Transportador" },
  transpIe: { caption: "Inscrição estadual" },
  transpEndereco: { caption: "Endereço" },
  transpMunicipio: { caption: "Município" },
  transpUf: { caption: "UF do transportador" },
  transpModFrete: { caption: "Frete por conta de" },
  transpVeicPlaca: { caption: "Placa" },
  transpVeicUf: { caption: "UF da placa" },
  transpVeicRntc: { caption: "RNTC" },
} satisfies Fields<NfeJson>;

/**
 * Paths start at the item itself, so cfop here is the field that the note's table reaches as
 * produtos[*].cfop. The two captions are kept separately and may differ: produtoNomeNfe is "Nome
 * na nota" here and "Produto" there. A change in one table does not reach the other.
 */
export const noteItemFields = {
  [OF]: "nfe.NfeProduto",
  codigo: { caption: "Código" },
  codigoEan: { caption: "GTIN" },
  codigoCest: { caption: "CEST" },
  produtoNomeNfe: { caption: "Nome na nota" },
  ncm: { caption: "NCM" },
  cfop: { caption: "CFOP" },
  un: { caption: "Unidade" },
  quantidade: { caption: "Quantidade" },
  valorUnitario: { caption: "Valor Unitário" },
  descontoValor: { caption: "Desconto" },
  valorFrete: { caption: "Frete" },
  valorSeguro: { caption: "Seguro" },
  valorOutrasDespesas: { caption: "Outras despesas" },
  conversaoUn: { caption: "Unidade no estoque" },
  conversaoFator: { caption: "Fator de conversão" },
  pedidoCompra: { caption: "Pedido de compra" },
  obs: { caption: "Observação do item" },
} satisfies Fields<NfeProdutoJson>;

/**
 * One field takes either code, hence the double caption: CSOSN is used by issuers under Simples
 * Nacional, CST by those under the normal regime.
 */
export const tributacaoItensFields = {
  [OF]: "nfe.TributacaoItens",
  cfop: { caption: "CFOP" },
  icmsCst: { caption: "CST ou CSOSN do ICMS" },
} satisfies Fields<TributacaoItensJson>;

/**
 * Lots hang below an item, so lote is named from the lot's own record, not from the note.
 */
export const itemRastroFields = {
  [OF]: "nfe.ItemRastro",
  lote: { caption: "Lote" },
} satisfies Fields<ItemRastroJson>;

/**
 * This numero is the instalment's. It has the same caption as the note's numero, but there it is
 * typed as a number and here it has no type.
 */
export const nfeDuplicataFields = {
  [OF]: "nfe.NfeDuplicata",
  numero: { caption: "Número" },
} satisfies Fields<NfeDuplicataJson>;

/**
 * The origin of the goods is a field apart from the tax code, so each has its own caption. The
 * code is called cst here and icmsCst in the table for taxing items.
 */
export const impostoIcmsFields = {
  [OF]: "nfe.ImpostoIcms",
  origem: { caption: "Origem" },
  cst: { caption: "CST / CSOSN" },
} satisfies Fields<ImpostoIcmsJson>;

/**
 * The key of another note that this one names, read from the entries of referencias.
 */
export const referenciaModelFields = {
  [OF]: "nfe.ReferenciaModel",
  chave: { caption: "Chave de acesso" },
} satisfies Fields<ReferenciaModelJson>;

/**
 * Describes the packages as they are carried; the vehicle and the carrier belong to the note
 * itself and have their captions there, under names with transp.
 */
export const nfeVolumeFields = {
  [OF]: "nfe.NfeVolume",
  especie: { caption: "Espécie" },
  marca: { caption: "Marca" },
  numeracaoVolumes: { caption: "Numeração" },
} satisfies Fields<NfeVolumeJson>;
