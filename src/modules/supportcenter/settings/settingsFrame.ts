import type { SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import { $alert } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { ConfigService } from "../shared/ConfigService";

/** Some of the support's settings as `<ConfigForm>` takes them: it saves these members and no others. */
export function settingsFrame(service: ConfigService, fields: readonly (keyof SupportConfigJson)[], title: string) {
  let saved = "";
  const text = () => JSON.stringify(fields.map((field) => service.record[field]));
  return {
    get loading() {
      return service.loading;
    },
    recordChanged: () => text() !== saved,
    async loadConfig() {
      const config = await service.loadConfig();
      saved = text();
      return config;
    },
    async saveConfig() {
      try {
        await service.saveFields(fields);
      } catch (error) {
        console.error("[SupportCenter Config] Falha ao salvar as configurações:", error);
        void $alert({
          title,
          text: getErrorMessage(error, "Não foi possível salvar as configurações."),
          icon: "warning",
        });
        return undefined;
      }
      saved = text();
      return this.loadConfig();
    },
  };
}
