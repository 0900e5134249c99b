/**
 * Types pdfkit's Helvetica module as `unknown`, so typeset.ts can import it and pass it on.
 */
declare module 'pdfkit/standard-fonts/Helvetica' {
  const font: unknown;
  export default font;
}
