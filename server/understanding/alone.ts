/** The next word doesn't make it the first half of a product's name, as 海边 is in 海边拖鞋. */
export const alone = '(?!(?: of| manner| look| light)* (?:thing|ware|part|stuff|sale|furniture|colour|act|hold|able))';
