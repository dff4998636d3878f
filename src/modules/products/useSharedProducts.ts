import { ref } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { useAppStore } from "@/core/stores/app";
import { OrgService } from "@/modules/identity/shared/OrgService";

/** Whether the companies of the group share their products, and with them the prices; known after `look`. */
export function useSharedProducts() {
  const isShared = ref(false);
  const group = useLoad("", "notice");
  async function look() {
    if (!useAppStore().currentOrg.groupId) return;
    await group.run(
      () => new OrgService().getGroup(),
      ({ group: found }) => {
        const isMeant = ({ collection }: { collection?: string }) => collection === "ORG_GROUP_COLLECTION_PRODUTO";
        isShared.value = Boolean(found?.sync?.some(isMeant));
      },
      { failed: "Não foi possível consultar o grupo de empresas." },
    );
  }
  return { isShared, look };
}
