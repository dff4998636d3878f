/** Words that the e-mail editor's own language file lacks. */
export const blockLabels: Record<string, string> = {
  sect100: "1 coluna",
  sect50: "2 colunas",
  sect30: "3 colunas",
  sect37: "Colunas 3/7",
  button: "Botão",
  divider: "Linha",
  text: "Texto",
  "text-sect": "Título e texto",
  image: "Imagem",
  quote: "Citação",
  link: "Link",
  "link-block": "Bloco com link",
  "grid-items": "Itens lado a lado",
  "list-items": "Lista de itens",
};

export const buttonTitles: Record<string, string> = {
  "set-device-desktop": "Ver como no computador",
  "set-device-mobile": "Ver como no celular",
  "sw-visibility": "Ver contornos",
  undo: "Desfazer",
  redo: "Refazer",
  "gjs-open-import-template": "Importar código",
  "gjs-toggle-images": "Mostrar ou esconder imagens",
  "canvas-clear": "Limpar tudo",
  "export-template": "Ver código",
  "open-sm": "Estilos",
  "open-tm": "Configurações",
  "open-layers": "Camadas",
  "open-blocks": "Blocos",
};
