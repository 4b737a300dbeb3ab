import { PDFDocument, PDFName, PDFString, StandardFonts } from 'pdf-lib'

interface Wanted {
  pages: number
  title?: string
  /** On the first page, one below the other: to a page by its index, or to an address. */
  links?: (number | string)[]
}

/** Each page says "Page 7 of the book", and the last one "zebra" too. */
export async function makePDF({ pages, title, links = [] }: Wanted): Promise<Buffer> {
  const pdf = await PDFDocument.create()
  if (title) pdf.setTitle(title)
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  for (let number = 1; number <= pages; number++) {
    const text = `Page ${number} of the book${number === pages ? '\nzebra' : ''}`
    pdf.addPage([612, 792]).drawText(text, { x: 72, y: 700, font, size: 20 })
  }
  const annotations = links.map((to, index) => {
    const target =
      typeof to === 'number'
        ? { Dest: [pdf.getPage(to).ref, 'Fit'] }
        : { A: { S: 'URI', URI: PDFString.of(to) } }
    const Rect = [72, 620 - index * 40, 300, 650 - index * 40]
    return pdf.context.register(pdf.context.obj({ Type: 'Annot', Subtype: 'Link', Rect, ...target }))
  })
  pdf.getPage(0).node.set(PDFName.of('Annots'), pdf.context.obj(annotations))
  return Buffer.from(await pdf.save())
}
