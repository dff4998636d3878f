/** Codes of bills of lading: how records write them, and what the official layout says. For client and gateway. */
import type { CteJson, TipoComponenteVprestJson, TomadorServicoJson } from "#schema/cte/cte_pb.js";

export interface NumberOption {
  value: number;
  text: string;
  /** Code in the official layout. */
  code?: string;
}

export const [COMPLEMENT, ANNULMENT, SUBSTITUTE] = [2, 3, 4];
export const optionsTipoCte: NumberOption[] = [
  { value: 1, text: "Normal", code: "0" },
  { value: COMPLEMENT, text: "Complemento de valores", code: "1" },
  { value: ANNULMENT, text: "Anulação", code: "2" },
  { value: SUBSTITUTE, text: "Substituição", code: "3" },
];
export const optionsTipoServico: NumberOption[] = [
  { value: 1, text: "Normal", code: "0" },
  { value: 2, text: "Subcontratação", code: "1" },
  { value: 3, text: "Redespacho", code: "2" },
  { value: 4, text: "Redespacho intermediário", code: "3" },
  { value: 5, text: "Vinculado a multimodal", code: "4" },
];
export const optionsModal: NumberOption[] = [
  { value: 1, text: "Rodoviário", code: "01" },
  { value: 2, text: "Aéreo", code: "02" },
  { value: 3, text: "Aquaviário", code: "03" },
  { value: 4, text: "Ferroviário", code: "04" },
  { value: 5, text: "Dutoviário", code: "05" },
  { value: 6, text: "Multimodal", code: "06" },
];
export const optionsTipoAmbiente: NumberOption[] = [
  { value: 1, text: "Produção" },
  { value: 2, text: "Homologação" },
];

interface NamedOption<Name> extends NumberOption {
  /** As messages write it. */
  name: Name;
}

export const optionsTomadorServico: NamedOption<TomadorServicoJson>[] = [
  { value: 1, text: "Remetente", code: "0", name: "TOMADOR_SERVICO_REMETENTE" },
  { value: 2, text: "Expedidor", code: "1", name: "TOMADOR_SERVICO_EXPEDIDOR" },
  { value: 3, text: "Recebedor", code: "2", name: "TOMADOR_SERVICO_RECEBEDOR" },
  { value: 4, text: "Destinatário", code: "3", name: "TOMADOR_SERVICO_DESTINATARIO" },
  { value: 5, text: "Outros", code: "4", name: "TOMADOR_SERVICO_OUTROS" },
];

/** A component with a free name. */
export const OTHER_COMPONENT = 99;

export const optionsTipoComponente: NamedOption<TipoComponenteVprestJson>[] = [
  { value: 1, text: "Frete peso", name: "TIPO_COMPONENTE_VPREST_FRETE_PESO" },
  { value: 2, text: "Frete valor", name: "TIPO_COMPONENTE_VPREST_FRETE_VALOR" },
  { value: 3, text: "Pedágio", name: "TIPO_COMPONENTE_VPREST_PEDAGIO" },
  { value: 4, text: "Coleta", name: "TIPO_COMPONENTE_VPREST_COLETA" },
  { value: 5, text: "Entrega", name: "TIPO_COMPONENTE_VPREST_ENTREGA" },
  { value: 6, text: "GRIS", name: "TIPO_COMPONENTE_VPREST_GRIS" },
  { value: 7, text: "Seguro", name: "TIPO_COMPONENTE_VPREST_SEGURO" },
  { value: 8, text: "Despacho", name: "TIPO_COMPONENTE_VPREST_DESPACHO" },
  { value: 9, text: "Descarga", name: "TIPO_COMPONENTE_VPREST_DESCARGA" },
  { value: OTHER_COMPONENT, text: "Outros", name: "TIPO_COMPONENTE_VPREST_OUTROS" },
];

/** The value of its list that is meant, whether the number, its text or the name came; the first where it is none of them. */
export function normalizaEnum(value: unknown, options: readonly (NumberOption & { name?: string })[]): number {
  const found = options.find(
    (option) => option.value === Number(value) || (option.name !== undefined && option.name === value),
  );
  return (found ?? options[0]!).value;
}

/** 0 for a component whose type is not chosen yet. */
export const normalizaTipoComponente = (value: unknown): number =>
  optionsTipoComponente.find((option) => option.value === Number(value) || option.name === value)?.value ?? 0;

/** How a component is called, on paper and in lists. */
export const componentName = (tipo: unknown, nome = ""): string => {
  const type = normalizaTipoComponente(tipo);
  return type === OTHER_COMPONENT ? nome : (optionsTipoComponente.find(({ value }) => value === type)?.text ?? nome);
};

const handedOn = [2, 3, 4];
/** Whether another carrier took the goods on, and this company carries them for him. */
export const isHandedOn = ({ tipoServico, tipoCte }: CteJson): boolean =>
  tipoCte !== COMPLEMENT && handedOn.includes(normalizaEnum(tipoServico, optionsTipoServico));

const taxed = ["00", "20", "90"];
/** The state that gets the ICMS where a taxed transport begins outside the company's own one; else "". */
export const foreignIcms = (
  { ufInicio = "", icmsCst = "" }: Pick<CteJson, "ufInicio" | "icmsCst">,
  uf: string,
): string => (ufInicio !== uf && taxed.includes(icmsCst) ? ufInicio : "");

interface LadingState {
  key: string;
  label: string;
  tone: "default" | "info" | "pending" | "success" | "warning" | "danger";
  icon: string;
}

const states: LadingState[] = [
  { key: "1", label: "Digitado", tone: "info", icon: "ri-pencil-line" },
  { key: "2", label: "Aguarda a SEFAZ", tone: "pending", icon: "ri-time-line" },
  { key: "3", label: "Autorizado", tone: "success", icon: "ri-checkbox-circle-line" },
  { key: "4", label: "Rejeitado", tone: "warning", icon: "ri-error-warning-line" },
  { key: "5", label: "Cancelado", tone: "danger", icon: "ri-close-circle-line" },
];
export const STATE = { typed: 1, pending: 2, authorised: 3, rejected: 4, cancelled: 5 } as const;
export const stateOf = (situacao: unknown): LadingState | undefined =>
  states.find(({ key }) => key === String(situacao ?? ""));

/** The authority has not taken it: it may still change. */
export const openLading = (situacao: unknown): boolean =>
  !situacao || situacao === STATE.typed || situacao === STATE.rejected;
