/** The coded values of cars: what a rental copies is the text. */
interface Code {
  value: number;
  text: string;
}
const codes = (...texts: string[]): readonly Code[] => texts.map((text, index) => ({ value: index + 1, text }));

export const vehicleTypes = codes("Econômico", "Compacto", "Sedã", "SUV", "Picape", "Minivan", "Luxo", "Van");
export const fuelTypes = codes("Flex", "Gasolina", "Etanol", "Diesel", "Híbrido", "Elétrico", "GNV");
export const vehicleStatuses = codes("Disponível", "Alugado", "Em manutenção", "Fora de uso");
export const IN_WORKSHOP = 3;
export const fuelLevels = ["Vazio", "1/8", "2/8", "3/8", "4/8", "5/8", "6/8", "7/8", "8/8"];

export const codeText = (table: readonly Code[], value?: number): string =>
  table.find((code) => code.value === value)?.text ?? "";

/** For filters, files and the history. */
export const codeOptions = (table: readonly Code[]): readonly { value: string; label: string }[] =>
  table.map(({ value, text }) => ({ value: String(value), label: text }));

/** What a car may have beside what every form asks for. */
export const vehicleExtras = [
  "Airbag",
  "Bagageiro de teto",
  "Câmera de ré",
  "Direção elétrica",
  "Engate",
  "Isofix",
  "Sensor de estacionamento",
  "Teto solar",
  "Tração 4x4",
  "Vidros elétricos",
];
