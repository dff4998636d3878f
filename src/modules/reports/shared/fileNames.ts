/** The name under which a printed fiscal document is offered: its kind and its access key; nothing without a key. */
export const nomeArquivoPorChave = (key: string | null | undefined, label: string): string => {
  const chave = (key ?? "").replace(/[^\dA-Za-z]/g, "");
  return chave && `${label}-${chave}`;
};
