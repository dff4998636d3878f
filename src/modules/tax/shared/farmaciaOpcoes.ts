/** Codes of controlled medicines: prescriptions, movements and what became of the files. */
import type { FarmaciaJson, ReceitaJson } from "#schema/pedido/pedido_pb.js";

export const therapeuticClasses = [
  { value: 1, text: "Antimicrobiano" },
  { value: 2, text: "Sujeito a controle especial" },
];

export const prescriptionTypes = [
  { value: 1, text: "Receita de controle especial em 2 vias (branca)" },
  { value: 2, text: "Notificação B (azul)" },
  { value: 3, text: "Notificação especial (branca)" },
  { value: 4, text: "Notificação A (amarela)" },
  { value: 5, text: "Receita antimicrobiana em 2 vias" },
];

interface Sale {
  farmacia?: FarmaciaJson;
  produtos?: { nome?: string; classeTerapeutica?: number; tipoReceituario?: number }[];
}

/** A medicine with a therapeutic class leaves the shop by batch and with a prescription. */
export const isControlled = ({ classeTerapeutica }: { classeTerapeutica?: number } = {}): boolean =>
  Number(classeTerapeutica) > 0;

/**
 * A sale's prescriptions: one for each kind that its medicines ask for, without `receita` while it is missing.
 * `tipo` is 0 for medicines whose kind is missing in the register; who sells chooses it then.
 */
export function prescriptionsOf({
  farmacia = {},
  produtos = [],
}: Sale): { tipo: number; medicines: string[]; receita?: ReceitaJson }[] {
  const byType = Map.groupBy(
    produtos.filter((line) => isControlled(line)),
    ({ tipoReceituario }) => Number(tipoReceituario ?? 0),
  );
  const { receita: first, outrasReceitas = [] } = farmacia;
  const all = [first, ...outrasReceitas];
  return [...byType].map(([tipo, lines], index) => {
    const exact = all.find((receita) =>
      tipo ? receita?.tipo === tipo && !receita.tipoEscolhido : receita?.tipoEscolhido,
    );
    // For the first prescription the seller may have chosen another kind than the product names.
    const chosen = index === 0 && !first?.tipoEscolhido && !byType.has(first?.tipo ?? 0) ? first : undefined;
    return { tipo, medicines: [...new Set(lines.map(({ nome = "" }) => nome))], receita: exact ?? chosen };
  });
}

const asked = [
  "data",
  "prescritorNome",
  "prescritorConselho",
  "prescritorRegistro",
  "prescritorUf",
  "compradorNome",
  "compradorDocumento",
] as const;

/** Medicines of a sale whose prescription is missing or lacks something. */
export const unprescribed = (sale: Sale): string[] =>
  prescriptionsOf(sale)
    .filter(({ tipo, receita }) => !(tipo || receita?.tipo) || asked.some((member) => !receita?.[member]))
    .flatMap(({ medicines }) => medicines);

export const councils = ["CRM", "CRO", "CRMV"];

export const movementKinds = [
  { value: "COMPRA", text: "Compra de fornecedor" },
  { value: "VENDA", text: "Venda ao consumidor" },
  { value: "TRANSFERENCIA", text: "Transferência a outra empresa" },
  { value: "PERDA", text: "Perda" },
];

export const units = [
  { value: 1, text: "Caixa" },
  { value: 2, text: "Frasco" },
];

interface Status {
  value: string;
  label: string;
  isRefused?: boolean;
}

export const statuses: Status[] = [
  { value: "GERADO", label: "Gerado" },
  { value: "TRANSMITIDO", label: "Transmitido" },
  { value: "VALIDADO", label: "Validado" },
  { value: "REJEITADO", label: "Rejeitado", isRefused: true },
  { value: "INVALIDO", label: "Inválido", isRefused: true },
];

export const isRefused = (status?: string): boolean =>
  statuses.some(({ value, isRefused }) => value === status && isRefused);
export const rotuloStatus = (status = ""): string => statuses.find(({ value }) => value === status)?.label ?? status;
