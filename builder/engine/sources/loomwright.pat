[MEASURES]
*amount*
*budget*
*cost*
*discount*
*margin*
*price*
*profit*
*qty*
*quantity*
*revenue*
*sales*
*turnover*
*units*
[QUALIFIERS]
customer
id
* id
*_id
invoice
* key
*_key
*month*
* no
* no.
*_no
*nr
*number
order
*orderid
*customerid
*productid
* code
*_code
*phone*
*year*
*zip*
