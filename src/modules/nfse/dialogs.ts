/** Windows of the notes of services; each loads when it is first opened. */
import { type Component, defineAsyncComponent } from "vue";

const views = {
  cancelar: defineAsyncComponent(() => import("./NfseCancela.vue")),
  substituir: defineAsyncComponent(() => import("./NfseSubstitui.vue")),
  enviar: defineAsyncComponent(() => import("./NfseEnvia.vue")),
  competencia: defineAsyncComponent(() => import("./NfseDownloadCompetencia.vue")),
  importar: defineAsyncComponent(() => import("./NfseImportaXml.vue")),
};
export type DialogName = keyof typeof views;
export const dialogs: Record<DialogName, Component> = views;
