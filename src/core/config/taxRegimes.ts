/** How a company is taxed, as its settings keep it. */
export const taxRegimes = [
  { text: "MEI (microempreendedor individual)", value: "INDIVIDUAL" },
  { text: "Simples Nacional", value: "SIMPLES" },
  { text: "Regime normal (lucro presumido ou real)", value: "NORMAL" },
];

/** Which taxes a company of the Simples pays with it. */
export const simplesAssessments = [
  { text: "Tudo pelo Simples Nacional", value: 1 },
  { text: "ISSQN fora do Simples Nacional", value: 2 },
  { text: "Todos os tributos fora do Simples Nacional", value: 3 },
];
