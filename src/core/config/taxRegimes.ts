/** How a company is taxed, as its settings keep it. */
export const taxRegimes = [
  { text: "MEI (microempreendedor individual)", value: "INDIVIDUAL" },
  { text: "Simples Nacional", value: "SIMPLES" },
  { text: "Regime normal (lucro presumido ou real)", value: "NORMAL" },
];
