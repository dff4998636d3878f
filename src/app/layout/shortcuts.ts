/*
 * Builds the help table of keyboard shortcuts as HTML, once on import. Keys of record actions are
 * asked of getShortcutLabel; the others are written here and must be changed along with their
 * handlers.
 */
import { getShortcutLabel } from "@/core/crud/useCrudShortcuts";

const shortcuts: [string, string][] = [
  ["Ctrl+K", "Buscar no menu"],
  [getShortcutLabel("new"), "Incluir um registro"],
  [getShortcutLabel("open"), "Abrir o registro escolhido; com ele aberto, salvar"],
  [getShortcutLabel("save"), "Salvar"],
  [getShortcutLabel("cancel"), "Voltar à lista"],
  [getShortcutLabel("delete"), "Excluir"],
  [getShortcutLabel("options"), "Mais opções da tela"],
  [getShortcutLabel("print"), "Imprimir"],
  ["Enter", "Ir para o próximo campo"],
  ["F4", "No atendimento: aceitar quem chama"],
  ["F8", "No atendimento: próximo cliente que espera"],
  ["Delete", "Fechar a aba em foco"],
];

/**
 * Keys and texts go in unescaped, so they must be valid HTML.
 */
export const shortcutsHtml = `<table class="shortcuts">${shortcuts
  .map(([keys, text]) => `<tr><th><kbd>${keys}</kbd></th><td>${text}</td></tr>`)
  .join("")}</table>`;
