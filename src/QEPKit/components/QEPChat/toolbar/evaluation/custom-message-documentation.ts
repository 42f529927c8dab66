/** Tells how messages of one's own kind are made. The page has a section for each language, under its code. */
export const customMessageDocumentation = {
  page: `${import.meta.env.BASE_URL}pages/custom-messages.html`,
};

export function customMessageDocumentationAddress(): string {
  return `${customMessageDocumentation.page}#${document.documentElement.lang}`;
}
