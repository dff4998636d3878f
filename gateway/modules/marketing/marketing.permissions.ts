/*
 * Declares the permissions of the marketing area, grouped by resource. The keys are prefixes of
 * the rights that other code demands, such as `marketing.campanha.cria` in the dispatch of
 * campaigns, so a key cannot be renamed here alone. Posts add approving and publishing, while ads
 * list consulting as their one action.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Marketing",
  resources: {
    "marketing.campanha": { name: "Campanhas", description: "Quem inclui campanhas também as envia" },
    "marketing.segmento": { name: "Listas e segmentos", description: "Os contatos que recebem campanhas" },
    "marketing.criativo": { name: "Criativos", description: "Os textos das campanhas" },
    "social.post": {
      name: "Publicações",
      description: "Posts para redes sociais",
      further: { aprova: "Aprovar", publica: "Publicar e despublicar" },
    },
    "marketing.automacao": { name: "Automações", description: "Jornadas que viram campanhas" },
    "marketing.anuncio": {
      name: "Anúncios",
      description: "Resultados de anúncios pagos",
      actions: { consulta: "Consultar" },
    },
  },
};
export default module;
