/** Notes and items as forms bind to them: every group is there, whatever the server left out. */
import type { ImpostosJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { headerMembers } from "./shared/headerMembers";
import { complete } from "@/core/services/records";

export const newNote = (): NfeJson => ({
  pessoa: {},
  compra: {},
  localRetirada: {},
  localEntrega: {},
  pagAntecipadoRefs: [],
  produtos: [],
  volumes: [],
  referencias: [],
  duplicatas: [],
  pagamentos: [],
  rejeicoes: [],
  eventos: [],
  totais: { is: {}, ibsCbsTotal: { ibs: {}, cbs: {} } },
});

const newTaxes = (): ImpostosJson => ({
  icms: {},
  ipi: {},
  pis: {},
  cofins: {},
  ibsCbs: {
    cbs: {},
    ibsUf: { reducao: {} },
    ibsMunicipio: { reducao: {} },
    monofasia: { monofasiaPadrao: {}, monofasiaReten: {}, monofasiaRet: {} },
    estornoCredito: {},
  },
  is: {},
});

/** Completes an item in place, before a form shows it and before it is saved. */
export function initializeImpostos(item: NfeProdutoJson): NfeProdutoJson {
  item.impostos = complete(item.impostos ?? {}, newTaxes());
  return item;
}

/** Completes a listed note in place. */
export function initializeImpostosSubcampos(note: NfeJson): NfeJson {
  return complete(note, newNote());
}

/** What a user writes into a note's header; everything else is the server's. */
export const headerOf = (note: NfeJson, tipo: string): NfeJson => {
  const { pessoa } = note;
  const own = [
    ...headerMembers,
    "dataHoraEmissao",
    "tipoAmbiente",
    "formaEmissao",
    "numero",
    "chave",
  ] as const satisfies (keyof NfeJson)[];
  return { pessoa: pessoa ? { ...pessoa } : {}, tipo, ...Object.fromEntries(own.map((name) => [name, note[name]])) };
};
