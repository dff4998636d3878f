import type { SubstituirNfseRequestJson } from "#schema/nfse/service_pb.js";
/** Fields of notes of services, and how people call them. */
import type {
  NfseJson,
  Nfse_IBSCBS_ValoresIBSCBS_TributosIBSCBSJson,
  Nfse_IBSCBS_ValoresIBSCBS_TributosIBSCBS_TribRegularJson,
  Nfse_IBSCBS_AdquirenteJson,
  Nfse_IBSCBS_BemMovelJson,
  Nfse_IBSCBS_ValoresIBSCBS_ReeRepRes_DocumentoJson,
  Nfse_IBSCBS_ImovelJson,
  Nfse_IBSCBS_Imovel_UnidadeJson,
  Nfse_IBSCBS_Imovel_Unidade_AjusteBCJson,
  Nfse_LocalDePrestacaoJson,
  Nfse_TributacaoMunicipalJson,
  Nfse_TributacaoMunicipal_BeneficioMunicipalJson,
  Nfse_DocumentoDeducaoJson,
  IntermediarioJson,
  Nfse_InformacoesComplementaresJson,
  Nfse_ConstrucaoCivilJson,
  Nfse_AtividadeEventoJson,
  Nfse_ExploracaoRodoviariaJson,
  EnderecoObraJson,
} from "#schema/nfse/nfse_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { situationLabels } from "./situations.ts";

const money = (caption: string) => ({ caption, type: "currency" }) as const;

export const nfseFields = {
  [OF]: "nfse.Nfse",
  situacao: {
    caption: "Situação",
    options: Object.entries(situationLabels)
      .filter(([value]) => value !== "SITUACAO_NAO_ESPECIFICADA")
      .map(([value, label]) => ({ value, label })),
  },
  numero: { caption: "Número" },
  serie: { caption: "Série" },
  "tomador.id": { caption: "Tomador" },
  "tomador.nome": { caption: "Tomador" },
  "tomador.cpfCnpj": { caption: "CPF ou CNPJ" },
  "tomador.im": { caption: "Inscrição municipal" },
  "tomador.ie": { caption: "Inscrição estadual" },
  "tomador.email": { caption: "E-mail" },
  "tomador.fone": { caption: "Telefone" },
  "tomador.nif": { caption: "Número fiscal no exterior" },
  dataCompetencia: { caption: "Competência", type: "date" },
  dataHoraEmissao: { caption: "Emissão", type: "datetime" },
  naturezaOperacao: { caption: "Natureza da operação" },
  regimeEspecial: { caption: "Regime especial" },
  regApTribSn: { caption: "Como o Simples é apurado" },
  aliquotaSimplesNacional: { caption: "Alíquota do Simples", type: "%" },
  descontoGeral: money("Desconto"),
  descontoCondicional: money("Desconto condicional"),
  descontoIncondicional: money("Desconto"),
  subtotal: money("Subtotal"),
  total: money("Total"),
  obs: { caption: "Observações" },
  "impostos.issValor": money("ISS"),
  "impostos.valorInss": money("INSS retido"),
  "impostos.valorIr": money("IR retido"),
  "impostos.valorCsll": money("CSLL retida"),
  "servicos[*].servicoNome": { caption: "Serviço" },
  "servicos[*].quantidade": { caption: "Quantidade" },
  "servicos[*].valorUnitario": money("Valor unitário"),
  "servicos[*].descontoIncondicional": money("Desconto"),
  "servicos[*].cnae": { caption: "CNAE" },
  "servicos[*].codigoServico": { caption: "Código de serviço" },
  "servicos[*].codigoTributacaoNacional": { caption: "Código de tributação nacional" },
  "servicos[*].codigoNbs": { caption: "NBS" },
  "servicos[*].obs": { caption: "Observação" },
  "tomador.codigoPais": { caption: "Código do país" },
} satisfies Fields<NfseJson>;

export const tributosIBSCBSFields = {
  [OF]: "nfse.Nfse.IBSCBS.ValoresIBSCBS.TributosIBSCBS",
  cCredPres: { caption: "Crédito presumido" },
} satisfies Fields<Nfse_IBSCBS_ValoresIBSCBS_TributosIBSCBSJson>;

export const tribRegularFields = {
  [OF]: "nfse.Nfse.IBSCBS.ValoresIBSCBS.TributosIBSCBS.TribRegular",
  cstReg: { caption: "CST" },
  cClassTribReg: { caption: "Classificação tributária regular" },
} satisfies Fields<Nfse_IBSCBS_ValoresIBSCBS_TributosIBSCBS_TribRegularJson>;

export const adquirenteFields = {
  [OF]: "nfse.Nfse.IBSCBS.Adquirente",
  nome: { caption: "Nome do adquirente" },
  nif: { caption: "Número fiscal no exterior" },
  codigoPais: { caption: "Código do país" },
  fone: { caption: "Telefone" },
  email: { caption: "E-mail" },
} satisfies Fields<Nfse_IBSCBS_AdquirenteJson>;

export const bemMovelFields = {
  [OF]: "nfse.Nfse.IBSCBS.BemMovel",
  descricao: { caption: "Descrição do bem" },
  ncm: { caption: "NCM" },
} satisfies Fields<Nfse_IBSCBS_BemMovelJson>;

export const documentoFields = {
  [OF]: "nfse.Nfse.IBSCBS.ValoresIBSCBS.ReeRepRes.Documento",
  chave: { caption: "Número ou chave" },
  descricao: { caption: "Descrição do documento" },
  fornecedorNome: { caption: "Fornecedor" },
} satisfies Fields<Nfse_IBSCBS_ValoresIBSCBS_ReeRepRes_DocumentoJson>;

export const imovelFields = {
  [OF]: "nfse.Nfse.IBSCBS.Imovel",
  inscImobFisc: { caption: "Inscrição imobiliária" },
  cCib: { caption: "CIB" },
} satisfies Fields<Nfse_IBSCBS_ImovelJson>;

export const unidadeFields = {
  [OF]: "nfse.Nfse.IBSCBS.Imovel.Unidade",
  inscImobFisc: { caption: "Inscrição imobiliária" },
  cCib: { caption: "CIB" },
} satisfies Fields<Nfse_IBSCBS_Imovel_UnidadeJson>;

export const ajusteBCFields = {
  [OF]: "nfse.Nfse.IBSCBS.Imovel.Unidade.AjusteBC",
  descricao: { caption: "Descrição da parcela" },
} satisfies Fields<Nfse_IBSCBS_Imovel_Unidade_AjusteBCJson>;

export const localDePrestacaoFields = {
  [OF]: "nfse.Nfse.LocalDePrestacao",
  codigoPais: { caption: "Código do país" },
} satisfies Fields<Nfse_LocalDePrestacaoJson>;

export const tributacaoMunicipalFields = {
  [OF]: "nfse.Nfse.TributacaoMunicipal",
  paisResultado: { caption: "País do resultado" },
  numeroProcesso: { caption: "Processo da suspensão" },
} satisfies Fields<Nfse_TributacaoMunicipalJson>;

export const beneficioMunicipalFields = {
  [OF]: "nfse.Nfse.TributacaoMunicipal.BeneficioMunicipal",
  numero: { caption: "Benefício municipal" },
} satisfies Fields<Nfse_TributacaoMunicipal_BeneficioMunicipalJson>;

export const documentoDeducaoFields = {
  [OF]: "nfse.Nfse.DocumentoDeducao",
  chave: { caption: "Chave da NFS-e" },
  numero: { caption: "Ou número do documento" },
} satisfies Fields<Nfse_DocumentoDeducaoJson>;

export const intermediarioFields = {
  [OF]: "nfse.Intermediario",
  nome: { caption: "Intermediário do serviço" },
  im: { caption: "Inscrição municipal dele" },
} satisfies Fields<IntermediarioJson>;

export const informacoesComplementaresFields = {
  [OF]: "nfse.Nfse.InformacoesComplementares",
  numeroPedido: { caption: "Pedido do cliente" },
  documentoReferencia: { caption: "Documento de referência" },
  documentoResponsabilidadeTecnica: { caption: "Responsabilidade técnica (ART, RRT ou outra)" },
} satisfies Fields<Nfse_InformacoesComplementaresJson>;

export const construcaoCivilFields = {
  [OF]: "nfse.Nfse.ConstrucaoCivil",
  codigoObra: { caption: "Código da obra (CNO)" },
  codigoArt: { caption: "ART" },
  inscricaoImobiliaria: { caption: "Inscrição imobiliária" },
  cib: { caption: "CIB" },
} satisfies Fields<Nfse_ConstrucaoCivilJson>;

export const atividadeEventoFields = {
  [OF]: "nfse.Nfse.AtividadeEvento",
  nome: { caption: "Nome do evento" },
  idEvento: { caption: "Identificação" },
} satisfies Fields<Nfse_AtividadeEventoJson>;

export const exploracaoRodoviariaFields = {
  [OF]: "nfse.Nfse.ExploracaoRodoviaria",
  placa: { caption: "Placa" },
  categoriaVeiculo: { caption: "Categoria do veículo" },
  numeroEixos: { caption: "Eixos" },
  sentido: { caption: "Sentido" },
  codigoAcessoPedagio: { caption: "Código de acesso" },
  codigoContrato: { caption: "Código do contrato" },
} satisfies Fields<Nfse_ExploracaoRodoviariaJson>;

export const enderecoObraFields = {
  [OF]: "nfse.EnderecoObra",
  logradouro: { caption: "Rua" },
  numero: { caption: "Número" },
  complemento: { caption: "Complemento" },
  bairro: { caption: "Bairro" },
} satisfies Fields<EnderecoObraJson>;

export const substituirNfseFields = {
  [OF]: "nfse.SubstituirNfseRequest",
  descricaoMotivo: { caption: "Motivo" },
} satisfies Fields<SubstituirNfseRequestJson>;
