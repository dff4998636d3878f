/*
 * Turns what a company typed for its social networks into links. The table sets which networks
 * exist and their order; `portalSocialLinks` walks it, trims each value and hands it to
 * `normalizeSocialUrl`, which passes WhatsApp numbers on to `whatsAppLink`.
 */
import type { PortalSocialLinksJson } from "#schema/config/portal_pb.js";
import { onlyNumber } from "../../core/format/text.ts";

interface SocialLink {
  field: keyof PortalSocialLinksJson;
  label: string;
  icon: string;
  placeholder: string;
}

export const socialLinks: readonly SocialLink[] = [
  { field: "whatsapp", label: "WhatsApp", icon: "ri-whatsapp-line", placeholder: "(79) 99999-9999" },
  { field: "instagram", label: "Instagram", icon: "ri-instagram-line", placeholder: "instagram.com/sua-empresa" },
  { field: "facebook", label: "Facebook", icon: "ri-facebook-circle-line", placeholder: "facebook.com/sua-empresa" },
  { field: "youtube", label: "YouTube", icon: "ri-youtube-line", placeholder: "youtube.com/@sua-empresa" },
  { field: "tiktok", label: "TikTok", icon: "ri-tiktok-line", placeholder: "tiktok.com/@sua-empresa" },
  {
    field: "linkedin",
    label: "LinkedIn",
    icon: "ri-linkedin-box-line",
    placeholder: "linkedin.com/company/sua-empresa",
  },
  { field: "site", label: "Site", icon: "ri-global-line", placeholder: "www.sua-empresa.com.br" },
];

export function whatsAppLink(text: string): string {
  const digits = onlyNumber(text);
  if (!digits) return "";
  // Up to 11 digits is a Brazilian number without its country code: `(79) 99999-9999` becomes
  // `5579999999999`. Longer ones are taken to have a code already.
  return `https://wa.me/${digits.length <= 11 ? "55" : ""}${digits}`;
}

export function normalizeSocialUrl(field: string, text: string): string {
  if (field === "whatsapp") return whatsAppLink(text);
  return /^https?:\/\//i.test(text) ? text : `https://${text}`;
}

/** The company's social networks, with their addresses. */
export function portalSocialLinks(values: PortalSocialLinksJson = {}): (SocialLink & { url: string })[] {
  return socialLinks.flatMap((link) => {
    const text = (values[link.field] ?? "").trim();
    const url = text && normalizeSocialUrl(link.field, text);
    // Networks without an address drop out.
    return url ? [{ ...link, url }] : [];
  });
}
