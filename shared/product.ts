// Addresses of the product itself. A release sets its real ones here.

export const DISPLAY_NAME = "Velmora";
const VELMORA_SITE_URL = "https://velmora.example";
export const DOWNLOAD_PAGE = `${VELMORA_SITE_URL}/download`;
export const BUILT_IN_UPDATE_FEED = `${VELMORA_SITE_URL}/updates`;

/** A page of the product's site, such as "support"; undefined while there is no site. */
export function legalUrl(page: string): string | undefined {
  return VELMORA_SITE_URL.endsWith(".example") ? undefined : `${VELMORA_SITE_URL}/${page}`;
}
