/*
 * Holds the captions, display types and option lists for the forecourt's records, one map for each
 * message. The CRUD services hand their map to the base class and to gridColumns, so a caption
 * changed here changes in both places. Where a map has the OF key, it names the schema message the
 * fields belong to. Keys with [*] address a field in the items of a list. The satisfies clauses
 * check a map against its message while keeping the exact type of its entries.
 */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import type { BombaJson } from "#schema/bomba/bomba_pb.js";
import type { ComandoJson, EnviaRequestJson, TrocaPrecoRequestJson } from "#schema/comando/comando_pb.js";
import type { FrentistaJson } from "#schema/frentista/frentista_pb.js";
import type { LmcJson } from "#schema/lmc/lmc_pb.js";
import type { MedicaoJson } from "#schema/medicao/medicao_pb.js";
import type { TanqueJson } from "#schema/tanque/tanque_pb.js";
import type { VeiculoJson } from "#schema/veiculo/veiculo_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { quantityText } from "../../../core/format/numbers.ts";

/** Counted, not numbered: 15.000. */
export const counted = { customizeText: ({ value }: { value: unknown }) => quantityText(value) };

/**
 * The values are what a nozzle's tipoPreco holds, and BicoService starts new nozzles on "avista";
 * the labels can change freely, the values can't.
 */
export const priceTypes = [
  { value: "avista", label: "À vista" },
  { value: "aprazo", label: "A prazo" },
] as const;

/**
 * Prices per litre take three decimals, so 5.899 isn't cut to cents. The pump has no number type,
 * unlike the nozzle's own numero.
 */
export const nozzleFields = {
  [OF]: "bico.Bico",
  numero: { caption: "Número", type: "number" },
  numBomba: { caption: "Bomba" },
  numTanque: { caption: "Tanque" },
  produtoNome: { caption: "Combustível" },
  tipoPreco: { caption: "Preço de venda", options: priceTypes },
  preco: { caption: "Preço por litro", type: "number", decimals: 3 },
  precoAvista: { caption: "À vista", type: "number", decimals: 3 },
  precoAprazo: { caption: "A prazo", type: "number", decimals: 3 },
} satisfies Fields<BicoJson>;

/**
 * A pump's numero has no number type: pumps 01 and 1 may be two different ones, and reading them
 * as numbers would merge them.
 */
export const pumpFields = {
  [OF]: "bomba.Bomba",
  numero: { caption: "Número" },
  modelo: { caption: "Modelo" },
  fabricante: { caption: "Fabricante" },
  numeroSerie: { caption: "Número de série" },
  "lacres[*].numero": { caption: "Lacre" },
  "intervencoes[*].numero": { caption: "Número do atestado" },
  "intervencoes[*].motivo": { caption: "Motivo" },
  "intervencoes[*].empresa": { caption: "Empresa" },
  "intervencoes[*].tecnico": { caption: "Técnico" },
} satisfies Fields<BombaJson>;

/**
 * Tanks, unlike pumps, are numbered as plain numbers, in line with tankNumber in fuel.ts, which
 * turns "01" into "1".
 */
export const tankFields = {
  [OF]: "tanque.Tanque",
  numero: { caption: "Número", type: "number" },
  nome: { caption: "Nome" },
  produtoNome: { caption: "Combustível" },
  capacidade: { caption: "Capacidade (L)", type: "number" },
} satisfies Fields<TanqueJson>;

/**
 * pessoaId and pessoaNome share a caption, since both stand for the same person to the user.
 * temCredencial is a yes or no, separate from the credencial that is typed in.
 */
export const attendantFields = {
  [OF]: "frentista.Frentista",
  pessoaId: { caption: "Pessoa" },
  pessoaNome: { caption: "Pessoa" },
  codigo: { caption: "Código na bomba" },
  credencial: { caption: "Credencial" },
  temCredencial: { caption: "Tem credencial", type: "boolean" },
  inativo: { caption: "Inativo", type: "boolean" },
} satisfies Fields<FrentistaJson>;

/**
 * A limit of 0 on the vehicle gives way to the agreement's in limitesDoVeiculo: 0 here and 200
 * there allows 200 litres, while 50 here wins over 200. The four limit names must match limitKeys
 * in frotaPdv.ts; the fifth key there, limiteValorFatura, has no caption here.
 */
export const vehicleFields = {
  [OF]: "veiculo.Veiculo",
  placa: { caption: "Placa" },
  descricao: { caption: "Veículo" },
  pessoaId: { caption: "Cliente" },
  pessoaNome: { caption: "Cliente" },
  ultimoKm: { caption: "Último km", type: "number" },
  tag: { caption: "Tag na bomba" },
  nivelPreco: { caption: "Nível de preço", type: "number" },
  inativo: { caption: "Inativo", type: "boolean" },
  limiteLitrosAbastecimento: { caption: "Litros por abastecimento", type: "number" },
  limiteValorAbastecimento: { caption: "Valor por abastecimento", type: "currency" },
  limiteLitrosDia: { caption: "Litros por dia", type: "number" },
  limiteLitrosMes: { caption: "Litros por mês", type: "number" },
  obs: { caption: "Observações" },
  "motoristas[*].nome": { caption: "Nome do motorista" },
  "motoristas[*].cpf": { caption: "CPF do motorista" },
} satisfies Fields<VeiculoJson>;

/**
 * Shares SITUACAO_PENDENTE with commandStates under another label, so the two lists can't stand in
 * for each other.
 */
export const fillUpStates = [
  { value: "SITUACAO_PENDENTE", label: "Pendente" },
  { value: "SITUACAO_EM_VENDA", label: "Em venda" },
  { value: "SITUACAO_VENDIDO", label: "Vendido" },
  { value: "SITUACAO_AFERIDO", label: "Aferição" },
] as const;

/**
 * Litres and totaliser readings keep three decimals, the same thousandth of a litre that litres3
 * rounds to, so a shown volume can be compared with the difference of its readings. The total is
 * money and uses the currency type.
 */
export const fillUpFields = {
  dataHora: { caption: "Data", type: "datetime" },
  numBico: { caption: "Bico", type: "number" },
  numBomba: { caption: "Bomba" },
  numTanque: { caption: "Tanque" },
  produtoNome: { caption: "Combustível" },
  volume: { caption: "Litros", type: "number", decimals: 3 },
  precoUnitario: { caption: "Preço por litro", type: "number", decimals: 3 },
  valorTotal: { caption: "Valor", type: "currency" },
  encerranteInicial: { caption: "Encerrante inicial", type: "number", decimals: 3 },
  encerranteFinal: { caption: "Encerrante final", type: "number", decimals: 3 },
  situacao: { caption: "Situação", options: fillUpStates },
  frentistaNome: { caption: "Frentista" },
  frentistaCodigo: { caption: "Código do frentista" },
  postoPlaca: { caption: "Placa" },
  pedidoNumero: { caption: "Venda", type: "number" },
  reservaUserName: { caption: "Com quem" },
  bloqueio: { caption: "Aviso" },
  origemId: { caption: "Identificador na automação" },
} satisfies Fields<AbastecimentoJson>;

/**
 * Volume is in litres, but water and level are heights in millimetres, so they can't be added to
 * or taken from the volume. The options of origem tell a typed measurement from an automatic one.
 */
export const measurementFields = {
  tanqueNumero: { caption: "Tanque", type: "number" },
  produtoNome: { caption: "Combustível" },
  volume: { caption: "Volume (L)", type: "number", decimals: 1 },
  agua: { caption: "Água (mm)", type: "number" },
  temperatura: { caption: "Temperatura (°C)", type: "number", decimals: 1 },
  nivel: { caption: "Nível (mm)", type: "number" },
  dataHora: { caption: "Data", type: "datetime" },
  origem: {
    caption: "Origem",
    options: [
      { value: "MANUAL", label: "Digitada" },
      { value: "AUTOMATICA", label: "Automação" },
    ],
  },
} satisfies Fields<MedicaoJson>;

/**
 * The values identify the kind of command and the labels are what users read; a kind missing here
 * would have no label in commandFields.
 */
export const commandKinds = [
  { value: "TIPO_PRECO", label: "Troca de preço" },
  { value: "TIPO_LIBERA", label: "Liberar" },
  { value: "TIPO_BLOQUEIA", label: "Bloquear" },
  { value: "TIPO_PRESET", label: "Predeterminar" },
] as const;

/**
 * Keeps a command that expired, labelled as not sent, apart from one that ended in an error,
 * labelled as failed.
 */
export const commandStates = [
  { value: "SITUACAO_PENDENTE", label: "Aguardando" },
  { value: "SITUACAO_ENVIADO", label: "Enviado" },
  { value: "SITUACAO_EXECUTADO", label: "Executado" },
  { value: "SITUACAO_ERRO", label: "Falhou" },
  { value: "SITUACAO_EXPIRADO", label: "Não enviado" },
] as const;

/**
 * The prices are currency with three decimals, as they are per litre. numeroBomba stays without a
 * number type, like the pump's own number, while numeroBico has one.
 */
export const commandFields = {
  createdAt: { caption: "Data", type: "datetime" },
  tipo: { caption: "Comando", options: commandKinds },
  produtoNome: { caption: "Combustível" },
  numeroBomba: { caption: "Bomba" },
  numeroBico: { caption: "Bico", type: "number" },
  precoAvista: { caption: "À vista", type: "currency", decimals: 3 },
  precoAprazo: { caption: "A prazo", type: "currency", decimals: 3 },
  situacao: { caption: "Situação", options: commandStates },
  erro: { caption: "Erro" },
  userName: { caption: "Usuário" },
} satisfies Fields<ComandoJson>;

/**
 * Stock, receipts, sales and the loss or surplus all show three decimals, so the columns of a
 * sheet can be checked against one another without rounding differences. The entradas keys caption
 * the fields of each delivery listed on the sheet.
 */
export const sheetFields = {
  [OF]: "lmc.Lmc",
  numero: { caption: "Folha nº", type: "number" },
  data: { caption: "Dia" },
  produtoId: { caption: "Combustível" },
  produtoNome: { caption: "Combustível" },
  estoqueAbertura: { caption: "Abertura", type: "number", decimals: 3 },
  totalRecebido: { caption: "Recebido", type: "number", decimals: 3 },
  vendasDiaQtde: { caption: "Vendido", type: "number", decimals: 3 },
  estoqueEscritural: { caption: "Escritural", type: "number", decimals: 3 },
  estoqueFechamento: { caption: "Medido", type: "number", decimals: 3 },
  perdaSobra: { caption: "Perda / sobra", type: "number", decimals: 3 },
  observacoes: { caption: "Observações" },
  "entradas[*].numeroNf": { caption: "Nota fiscal" },
  "entradas[*].volumeRecebido": { caption: "Volume (L)" },
} satisfies Fields<LmcJson>;

export const commandRequestFields = {
  limiteValor: { caption: "Limite" },
  nivelPreco: { caption: "Nível de preço" },
} satisfies Fields<EnviaRequestJson>;
/**
 * Uses the same field names as nozzleFields but longer captions, and sets neither type nor
 * decimals.
 */
export const priceChangeFields = {
  precoAvista: { caption: "Preço à vista" },
  precoAprazo: { caption: "Preço a prazo" },
} satisfies Fields<TrocaPrecoRequestJson>;
