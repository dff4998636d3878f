/**
 * What the authority refuses, beyond the layout. Carriers, and companies that hire a vehicle, are asked for more than a company with
 * its own goods in its own vehicle. For client and gateway.
 */
import type { MdfeJson, ProprietarioJson, RodoviarioJson } from "#schema/mdfe/mdfe_pb.js";
import { isSameOwner, onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";
import type { Issue } from "./manifestChecks.ts";

const FOR_OTHERS = 1;
/** Kinds of issuer that carry for others. */
const CARRIERS = [FOR_OTHERS, 3];
const [COMPANY, AUTONOMOUS] = [1, 2];

export const ownerOf = (road: RodoviarioJson): ProprietarioJson => ({
  nome: road.tracaoProprietarioNome,
  cnpj: road.tracaoProprietarioCpfCnpj,
  ie: road.tracaoProprietarioIe,
  uf: road.tracaoProprietarioUf,
  rntrc: road.tracaoProprietarioRntrc,
  tracaoProprietarioTipo: road.tracaoProprietarioTipo,
});

/** Whether the vehicle belongs to somebody else than the company with this CNPJ. */
export const isHired = ({ nome, cnpj }: ProprietarioJson, company: string): boolean =>
  Boolean(nome) && !isSameOwner(cnpj, company);

/** The kind of carrier whose vehicle is hired; none for the company's own one. */
export function carrierOf({ rodoviario, tipoTransportador }: MdfeJson, company: string): number | undefined {
  const owner = ownerOf(rodoviario ?? {});
  if (!isHired(owner, company)) return undefined;
  return tipoTransportador || (onlyCpfCnpj(owner.cnpj).length === 11 ? AUTONOMOUS : COMPANY);
}

/** A tariff code or postcode as the layout takes it, if it is one. */
export const ncmIn = (typed?: string): string | undefined => /^(\d{2}|\d{8})$/.exec(onlyNumber(typed))?.[0];
export const cepIn = (typed?: string): string | undefined => /^\d{8}$/.exec(onlyNumber(typed))?.[0];

/** Whether the company is paid for the transport, or pays somebody else for it. */
export const isPaidFor = (mdfe: MdfeJson, company: string): boolean =>
  CARRIERS.includes(mdfe.tipoEmitente ?? 0) || Boolean(carrierOf(mdfe, company));

/** The documents in the manifest without duplicates. */
export function documentsOf({ descarregamentos }: MdfeJson): { nfes: string[]; ctes: string[] } {
  const keys = (member: "nfes" | "ctes") => [
    ...new Set((descarregamentos ?? []).flatMap((place) => (place[member] ?? []).map(({ chave = "" }) => chave))),
  ];
  return { nfes: keys("nfes"), ctes: keys("ctes") };
}

/** Whether one document alone travels, for which somebody is paid. */
export function isFullLoad(mdfe: MdfeJson, company: string): boolean {
  const { nfes, ctes } = documentsOf(mdfe);
  return isPaidFor(mdfe, company) && nfes.length + ctes.length === 1;
}

/** A manifest is for one state of loading and one of unloading. */
function awayIssues({ carregamentos, descarregamentos, ufCarregamento, ufDescarregamento }: MdfeJson): Issue[] {
  const away = (places: readonly { uf?: string; municipio?: string }[] | undefined, state: string | undefined) =>
    (places ?? []).filter(({ uf, municipio }) => municipio && uf && state && uf !== state);
  return [
    ...away(carregamentos, ufCarregamento).map(({ uf, municipio }): Issue => ({
      text: `${municipio}/${uf} fica fora da UF de origem, ${ufCarregamento}`,
      section: "carregamentos",
    })),
    ...away(descarregamentos, ufDescarregamento).map(({ uf, municipio }): Issue => ({
      text: `${municipio}/${uf} fica fora da UF de destino, ${ufDescarregamento}: cada estado tem o seu manifesto`,
      section: "descarregamentos",
    })),
  ];
}

export function authorityIssues(mdfe: MdfeJson, company: string): Issue[] {
  const { nfes, ctes } = documentsOf(mdfe);
  const { tipoEmitente, produtoPredominante, pagamento, rodoviario } = mdfe;
  const isAlone = isFullLoad(mdfe, company);
  const isAutonomous = carrierOf(mdfe, company) === AUTONOMOUS;
  const issues: (Issue | false)[] = [
    tipoEmitente === FOR_OTHERS &&
      nfes.length > 0 && {
        text: "Prestador de serviço de transporte vincula CT-e, e não NF-e",
        section: "descarregamentos",
      },
    Boolean(tipoEmitente) &&
      tipoEmitente !== FOR_OTHERS &&
      ctes.length > 0 && {
        text: "Só um prestador de serviço de transporte vincula CT-e: confira o tipo de emitente",
        section: "identificacao",
        field: "tipoEmitente",
      },
    // The gateway knows the goods of a note.
    isAlone &&
      ctes.length > 0 &&
      !ncmIn(produtoPredominante?.ncm) && {
        text: "NCM do produto predominante não informado",
        section: "carga",
        field: "ncm",
      },
    (isAlone || isAutonomous) &&
      !pagamento?.responsavelPagamentoNome && { text: "Pagamento do frete não informado", section: "pagamento" },
    isAutonomous &&
      !rodoviario?.ciot && {
        text: "CIOT é obrigatório para transportador autônomo (TAC)",
        section: "rodoviario",
        field: "ciot",
      },
  ];
  return [...awayIssues(mdfe), ...issues.filter((issue): issue is Issue => Boolean(issue))];
}
