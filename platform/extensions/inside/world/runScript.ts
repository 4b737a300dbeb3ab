// biome-ignore lint/security/noGlobalEval: running the extension's own files is the job
const evaluate = eval

const DECLARED = /^(?:const|let|class)\s+([A-Za-z_$][\w$]*)/gm

/**
 * Runs code in the world's global scope and gives its value. What `const`, `let` and `class` declare would end with
 * the evaluation, where a real script leaves it to those that follow: so it is handed to the global object.
 */
export function runScript(code: string): unknown {
  const names = new Set(Array.from(code.matchAll(DECLARED), ([, name]) => name!))
  const handOver = [...names]
    .filter(name => !(name in globalThis))
    .map(
      name =>
        `try{${name};Object.defineProperty(globalThis,'${name}',{get:()=>${name},set($v){${name}=$v},configurable:true})}catch{}`,
    )
  // The first ";" keeps a "use strict" from hiding the functions. A declaration leaves the code's value as it is.
  return evaluate(`;${code}\n;let $handedOver=(()=>{${handOver.join('')}})()`)
}
