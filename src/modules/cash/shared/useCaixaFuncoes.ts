import { reactive, toRefs } from "vue";

const flags = {
  abreCaixa: "mostraAberturaCaixa",
  suprimentoCaixa: "mostraSuprimentoCaixa",
  sangriaCaixa: "mostraSangriaCaixa",
  fechamentoCaixa: "mostraFechamentoCaixa",
} as const;

export type CaixaFuncoes = ReturnType<typeof useCaixaFuncoes>;

/** The till functions of a sale screen: entries for its options menu, and which dialog is open (`<CaixaFuncoes>` shows them). */
export function useCaixaFuncoes() {
  const open = reactive({
    mostraAberturaCaixa: false,
    mostraSuprimentoCaixa: false,
    mostraSangriaCaixa: false,
    mostraFechamentoCaixa: false,
  });

  const dropdownItems = [
    { cmd: "_header_caixa", text: "Funções de Caixa", header: true },
    { cmd: "abreCaixa", text: "Abrir Caixa" },
    { cmd: "suprimentoCaixa", text: "Suprimento de Caixa" },
    { cmd: "sangriaCaixa", text: "Sangria de Caixa" },
    { cmd: "fechamentoCaixa", text: "Fechamento de Caixa" },
  ];

  /** True when the command was one of the till's. */
  function handleOpcao(cmd: string): boolean {
    if (!Object.hasOwn(flags, cmd)) return false;
    open[flags[cmd as keyof typeof flags]] = true;
    return true;
  }

  return { ...toRefs(open), dropdownItems, handleOpcao };
}
