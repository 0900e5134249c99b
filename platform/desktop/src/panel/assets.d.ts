/**
 * Types an imported style sheet as its text and an imported font as an address.
 */
declare module '*.css' {
  const text: string;
  export default text;
}
declare module '*.woff2' {
  const address: string;
  export default address;
}
