/**
 * Supplies the word that the worker imports and sends back.
 */
export const greeting = 'hello';
