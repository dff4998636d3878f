/** Notes of services as screens hold them: the situation in words, every group there, and a few members for lists. */
import type {
  Nfse_IBSCBS_Imovel_UnidadeJson as UnitJson,
  NfseJson,
  ServicoItemJson,
  TomadorJson,
} from "#schema/nfse/nfse_pb.js";
import { situationLabel } from "./situations.ts";
import { complete } from "../../../core/services/records.ts";

export type ShownNfse = Omit<NfseJson, "situacao"> & {
  situacao?: string;
  isHomologacao?: boolean;
  quantidadeServicos?: number;
  issValor?: number;
};

const emptyAddress = () => ({
  logradouro: "",
  numero: "",
  bairro: "",
  codigoMunicipio: "",
  municipio: "",
  uf: "",
  cep: "",
  complemento: "",
});
export const newCustomer = (): TomadorJson => ({
  id: "",
  cpfCnpj: "",
  nome: "",
  im: "",
  email: "",
  fone: "",
  nif: "",
  codigoPais: "1058",
  endereco: emptyAddress(),
});

export const newNfse = (): ShownNfse => ({
  fields: {},
  tomador: newCustomer(),
  cancelamento: {},
  localPrestacao: {},
  impostos: {},
  rps: {},
  intermediario: {},
  notaSubstituta: {},
  municipioIncidencia: {},
  construcaoCivil: { endereco: {} },
  servicos: [],
  rejeicoes: [],
  eventos: [],
  subempreitada: false,
  comprovacaoMaterial: false,
  ibsCbsHabilitado: false,
  pisCofins: {},
  deducoes: { documentos: [] },
  totalTributos: {},
  tributacaoMunicipal: { beneficioMunicipal: {} },
  informacoesComplementares: {},
  atividadeEvento: { endereco: {} },
  exploracaoRodoviaria: {},
  ibscbs: {
    imovel: { endereco: emptyAddress(), locacao: {}, unidades: [] },
    adquirente: { endereco: emptyAddress() },
    bemMovel: {},
    valores: { trib: { gTribRegular: {}, gDif: {} }, gReeRepRes: { documentos: [] } },
  },
});

export const newUnit = (): UnitJson => ({ inscImobFisc: "", cCib: "", endereco: {}, ajustesBc: [] });

/** Fills in what the server left out, in place. */
export function withGroups(note: ShownNfse): ShownNfse {
  complete(note, newNfse());
  for (const unit of note.ibscbs!.imovel!.unidades!) complete(unit, newUnit());
  return note;
}

/** The answered note as screens show it, in place. */
export function output(note: NfseJson): ShownNfse {
  const shown = note as ShownNfse;
  shown.situacao = situationLabel(note.situacao);
  shown.isHomologacao = note.ambiente === "AMBIENTE_HOMOLOGACAO";
  shown.quantidadeServicos = note.servicos?.length ?? 0;
  shown.issValor = Number(note.impostos?.issValor ?? 0);
  return withGroups(shown);
}

/** What goes back to the server: what it says itself, and what is only shown, stays here. */
export function input(note: ShownNfse): NfseJson {
  const {
    situacao: _1,
    isHomologacao: _2,
    quantidadeServicos: _3,
    issValor: _4,
    xmlAutorizacao: _5,
    xmlLoteEnvio: _6,
    eventos: _7,
    rejeicoes: _8,
    ...sent
  } = note;
  return sent;
}

export const newItem = (): ServicoItemJson => ({
  quantidade: 1,
  un: "UN",
  valorUnitario: 0,
  descontoIncondicional: 0,
  impostos: { valorDeducoes: 0 },
});
