import { ref, shallowRef } from "vue";
import type { CampaignPreview, CampaignService } from "../shared/CampaignService";

/** The open campaign as one of its contacts gets it. Only the newest request counts. */
export function useCampaignPreview(service: CampaignService) {
  const preview = shallowRef<CampaignPreview>(service.mapCampaignPreview());
  const selectedContactId = ref("");
  const isLoading = ref(false);
  let counter = 0;

  async function load(contactId = selectedContactId.value): Promise<void> {
    const { id, creativeId, segmentId } = service.record;
    const current = ++counter;
    if (!id || !creativeId || !segmentId) {
      preview.value = service.mapCampaignPreview();
      isLoading.value = false;
      return;
    }
    isLoading.value = true;
    try {
      const answer = await service.getCampaignPreview(id, { contactId, limit: 20 });
      if (current !== counter) return;
      preview.value = answer;
      const next = answer.selectedContact?.id || answer.contacts[0]?.id || "";
      if (next !== selectedContactId.value) selectedContactId.value = next;
    } catch (error) {
      if (current !== counter) return;
      console.error("Erro ao carregar preview da campanha:", error);
      preview.value = service.mapCampaignPreview();
    }
    isLoading.value = false;
  }

  return { preview, selectedContactId, isLoading, load };
}
