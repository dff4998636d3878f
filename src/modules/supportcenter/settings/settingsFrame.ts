import type { SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import { $alert } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { ConfigService } from "../shared/ConfigService";

/**
 * Some of the support's settings as `<ConfigForm>` takes them. It saves those of them that were changed here: a colleague may
 * have changed the others.
 */
export function settingsFrame(service: ConfigService, fields: readonly (keyof SupportConfigJson)[], title: string) {
  let saved: string[] = [];
  const texts = () => fields.map((field) => JSON.stringify(service.record[field]));
  const changed = () => texts().flatMap((text, index) => (text === saved[index] ? [] : fields[index]));
  return {
    get loading() {
      return service.loading;
    },
    recordChanged: () => changed().length > 0,
    async loadConfig() {
      const config = await service.loadConfig();
      saved = texts();
      return config;
    },
    async saveConfig() {
      try {
        const own = changed();
        if (own.length) await service.saveFields(own);
      } catch (error) {
        console.error("[SupportCenter Config] Falha ao salvar as configurações:", error);
        void $alert({
          title,
          text: getErrorMessage(error, "Não foi possível salvar as configurações."),
          icon: "warning",
        });
        return undefined;
      }
      saved = texts();
      return this.loadConfig();
    },
  };
}
