/*
 * Captions for fields of manifest, lading and guide messages, one object per message. Each holds
 * the message's name under OF, and "satisfies" checks it against the message's JSON type without
 * widening its own, so a renamed field shows up when types are checked.
 */
import type { CancelarCteRequestJson, CorrigirCteRequestJson } from "#schema/cte/service_pb.js";
import type {
  ProprietarioJson,
  UnidadeTransporteJson,
  UnidadeCargaJson,
  CondutorJson,
  ComponentePagamentoJson,
} from "#schema/mdfe/mdfe_pb.js";
import type { DocumentoOrigemJson } from "#schema/gnre/gnre_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const documentoOrigemFields = {
  [OF]: "gnre.DocumentoOrigem",
  numero: { caption: "Número da nota" },
} satisfies Fields<DocumentoOrigemJson>;

/**
 * The field cnpj also carries a person's CPF, since ownerOf fills it from
 * tracaoProprietarioCpfCnpj; hence the double caption.
 */
export const proprietarioFields = {
  [OF]: "mdfe.Proprietario",
  nome: { caption: "Proprietário" },
  cnpj: { caption: "CPF/CNPJ" },
  rntrc: { caption: "RNTRC" },
  ie: { caption: "IE" },
} satisfies Fields<ProprietarioJson>;

export const unidadeTransporteFields = {
  [OF]: "mdfe.UnidadeTransporte",
  idUnidade: { caption: "Placa ou identificação" },
} satisfies Fields<UnidadeTransporteJson>;

/**
 * Has the same idUnidade as the transport unit, but captioned as a number, without mention of a
 * plate.
 */
export const unidadeCargaFields = {
  [OF]: "mdfe.UnidadeCarga",
  idUnidade: { caption: "Número" },
} satisfies Fields<UnidadeCargaJson>;

export const cancelarCteFields = {
  [OF]: "cte.CancelarCteRequest",
  motivo: { caption: "Motivo" },
} satisfies Fields<CancelarCteRequestJson>;

export const corrigirCteFields = {
  [OF]: "cte.CorrigirCteRequest",
  correcao: { caption: "O que estava errado, e como fica" },
} satisfies Fields<CorrigirCteRequestJson>;

export const condutorFields = {
  [OF]: "mdfe.Condutor",
  nome: { caption: "Nome" },
  cpf: { caption: "CPF" },
} satisfies Fields<CondutorJson>;

/**
 * The description matters for the type OTHER_COMPONENT, where adicionaComponente insists on it.
 */
export const componentePagamentoFields = {
  [OF]: "mdfe.ComponentePagamento",
  descricaoOutros: { caption: "Descrição" },
} satisfies Fields<ComponentePagamentoJson>;
