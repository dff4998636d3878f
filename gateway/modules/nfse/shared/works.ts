/** Construction and events: the city hall takes their notes only with the place of the work, or the data of the event. */
import type { EnderecoObraJson, NfseJson } from "#schema/nfse/nfse_pb.js";
import type { Issuer } from "../../nfe/shared/issuer.ts";

export const isWork = (nationalCode = ""): boolean =>
  /^(070[25]0[12]|070401|07060[12]|070[78]01|071[79]01|14140[34])$/.test(nationalCode);

/** Amusement, such as shows, fairs and competitions. */
export const isEvent = (nationalCode = ""): boolean => nationalCode.startsWith("12");

const isOfWork = ({ servicos: [first] = [] }: NfseJson): boolean => isWork(first?.codigoTributacaoNacional);

export const hasPlace = ({ codigoObra, cib, endereco }: NonNullable<NfseJson["construcaoCivil"]>): boolean =>
  Boolean(codigoObra || cib || endereco?.logradouro);

export const lacksPlace = (note: NfseJson): boolean => isOfWork(note) && !hasPlace(note.construcaoCivil ?? {});

/** Who types no other place works at the customer's, unless that is in another city than the one that the note names. */
export function atCustomers(note: NfseJson, { cidadeCodigo }: Issuer): NfseJson {
  const { localPrestacao: place = {}, tomador } = note;
  const { codigoMunicipio, cep, logradouro, numero, complemento, bairro } = tomador?.endereco ?? {};
  if (!lacksPlace(note) || place.exterior || codigoMunicipio !== (place.cidadeCodigo || cidadeCodigo)) return note;
  const endereco: EnderecoObraJson = { cep, logradouro, numero, complemento, bairro };
  return { ...note, construcaoCivil: { ...note.construcaoCivil, endereco } };
}

/** The next stage of a work, or month of a contract, is where the ones before were. At the customer's it follows him when he moves. */
export function whereBefore(stage: NfseJson, earlier: readonly NfseJson[]): NfseJson {
  const last = isOfWork(stage) ? earlier.findLast(isOfWork) : undefined;
  if (!last) return stage;
  const { construcaoCivil: work = {}, localPrestacao, tomador } = last;
  const [there, home] = [work.endereco, tomador?.endereco];
  const isHome = there?.logradouro === home?.logradouro && there?.numero === home?.numero;
  return { ...stage, localPrestacao, construcaoCivil: { ...work, endereco: isHome ? undefined : there } };
}
