/**
 * Types the module `virtual:scene`; the inline import keeps this declaration ambient.
 */
declare module 'virtual:scene' {
  export default function Scene(): import('react').ReactNode;
}
