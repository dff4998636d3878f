/** Codes of manifests as the official layout writes them, with their words. For client and gateway. */
interface CodeOption {
  value: string;
  text: string;
}

const list = (words: Record<string, string>): CodeOption[] =>
  Object.entries(words)
    .map(([value, text]) => ({ value, text }))
    .sort((a, b) => a.value.localeCompare(b.value));

export const optionsTipoRodado = list({
  "01": "Truck",
  "02": "Toco",
  "03": "Cavalo mecânico",
  "04": "Van",
  "05": "Utilitário",
  "06": "Outros",
});
export const optionsTipoCarroceria = list({
  "00": "Não aplicável",
  "01": "Aberta",
  "02": "Fechada (baú)",
  "03": "Graneleira",
  "04": "Porta-contêiner",
  "05": "Sider",
});
export const optionsTipoCarga = list({
  "01": "Granel sólido",
  "02": "Granel líquido",
  "03": "Frigorificada",
  "04": "Conteinerizada",
  "05": "Carga geral",
  "06": "Neogranel",
  "07": "Perigosa (granel sólido)",
  "08": "Perigosa (granel líquido)",
  "09": "Perigosa (frigorificada)",
  "10": "Perigosa (conteinerizada)",
  "11": "Perigosa (carga geral)",
  "12": "Granel pressurizada",
});
export const OTHER_COMPONENT = "99";
export const optionsTipoComponente = list({
  "01": "Vale-pedágio",
  "02": "Impostos, taxas e contribuições",
  "03": "Despesas",
  "04": "Frete",
  [OTHER_COMPONENT]: "Outros",
});
export const optionsUnidade = list({ "01": "KG", "02": "TON" });
export const optionsFormaPagamento = list({ "0": "À vista", "1": "A prazo" });
export const optionsFormaEmissao = list({ "1": "Normal", "2": "Contingência" });
export const optionsAmbiente = list({ "1": "Produção", "2": "Homologação" });
export const optionsResponsavelSeguro = list({ "1": "Emitente", "2": "Contratante do transporte" });

/** In what the goods of a document travel, where it is not simply the vehicle of the manifest. */
export const optionsUnidadeTransporte = list({
  "1": "Veículo de tração",
  "2": "Reboque",
  "3": "Navio",
  "4": "Balsa",
  "5": "Aeronave",
  "6": "Vagão",
  "7": "Outros",
});
export const optionsUnidadeCarga = list({ "1": "Contêiner", "2": "ULD", "3": "Palete", "4": "Outros" });

export const optionsTipoProprietario = [
  { value: 0, text: "TAC agregado" },
  { value: 1, text: "TAC independente" },
  { value: 2, text: "Outros" },
];
export const optionsTipoEmitente = [
  { value: 1, text: "Prestador de serviço de transporte" },
  { value: 2, text: "Transportador de carga própria" },
  { value: 3, text: "Prestador que emite CT-e globalizado" },
];
export const optionsTipoTransportador = [
  { value: 0, text: "Não informado" },
  { value: 1, text: "ETC (empresa)" },
  { value: 2, text: "TAC (autônomo)" },
  { value: 3, text: "CTC (cooperativa)" },
];

/** "1" of the layout: issued while the authority could be reached. */
export const NORMAL_EMISSION = "1";
/** Issued offline: the vehicle may leave, and the manifest is sent later. */
export const CONTINGENCY_EMISSION = "2";
/** A tractor, which pulls trailers and carries nothing itself. */
export const TRACTOR = "03";

export const MOST_TRAILERS = 3;
